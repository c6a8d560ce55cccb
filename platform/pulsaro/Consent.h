#pragma once

namespace Kestal::Telemetry {
// user's choice, else the machine's, which is then copied to the user; false when neither exists
bool getTelemetryEnabledAndUpdateUserLocalSetting();
// scope 0: this user, whose choice holds for this process even if it cannot be saved. Exception: it was not, with the
// file.
void setTelemetryEnabled(int scope, bool);
}

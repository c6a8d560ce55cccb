#pragma once

namespace Kestal::Telemetry {
// user's choice, else the machine's, which is then copied to the user; false when neither exists
bool getTelemetryEnabledAndUpdateUserLocalSetting();
void setTelemetryEnabled(int scope, bool);  // 0: this user
}

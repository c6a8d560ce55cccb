#pragma once

void EndPreferences();  // before plug-ins end

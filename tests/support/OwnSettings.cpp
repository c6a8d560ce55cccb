// Tests, and the programs that they start, read and write settings of their own, not those of whoever runs them.
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

namespace {

class OwnSettings {
 public:
  OwnSettings() {
    for (char const* const place : {"XDG_CONFIG_HOME", "XDG_CACHE_HOME"}) setenv(place, mFolder.c_str(), 1);
  }
  ~OwnSettings() {
    std::error_code error;
    if (getpid() == mOwner) std::filesystem::remove_all(mFolder, error);  // copies of the process leave it alone
  }

 private:
  pid_t const mOwner = getpid();
  std::filesystem::path const mFolder =
      std::filesystem::temp_directory_path() / ("nubrix_settings_" + std::to_string(mOwner));
} const gOwnSettings;

}

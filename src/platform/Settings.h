#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace quarvel::platform {

// The user's settings, in ~/.config/quarvel/settings (or below XDG_CONFIG_HOME):
//
//     [CURRENT_USER/Software/Company/Product]
//     QueueDir = /var/spool/product
//
// Letter case does not matter in keys and names. The file is read at each call, since a program may run for
// months.
std::optional<std::string> readSetting(std::string_view key, std::string_view name);
// Empty where it is not set.
std::string environmentVariable(const char* name);
// The folder of that file.
std::string settingsFolder();
// The names one level below a key, in the order of the file.
std::vector<std::string> settingKeysBelow(std::string_view key);

}  // namespace quarvel::platform

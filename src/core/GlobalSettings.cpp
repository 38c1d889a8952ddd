#include "core/GlobalSettings.h"

namespace quarvel {

GlobalSettings& globalSettings() {
    static auto& settings = *new GlobalSettings;  // threads may still read it when the process ends
    return settings;
}

}  // namespace quarvel

#pragma once

#include <span>

#include "core/LogBase.h"

namespace quarvel {

// A Windows shortcut file (.lnk), which leads to another file as a symbolic link does.
struct Shortcut {
    XString name;
    XString relativePath;
    XString workingDir;
    XString arguments;
    XString iconLocation;

    static bool isShortcutName(TextView path) { return path.view().ends_with(".lnk") || path.view().ends_with(".LNK"); }
    // Adds ".lnk" to a path without it.
    [[nodiscard]] bool load(TextView path, LogBase& log);
    [[nodiscard]] bool read(std::span<const uint8_t> bytes, LogBase& log);
};

}  // namespace quarvel

#pragma once

#include "io/IoParams.h"
#include "xml/api/Xml.h"

namespace quarvel {

struct ZipSettings;

// Self-extracting programs. What they carry is no zip archive, but a SimpleArchive.

// Unpacks what such a program carries into a directory, and tells the program's listener of each entry.
[[nodiscard]] bool extractExe(const XString& exePath, const XString& dirPath, const XString& password,
                              ProgressMonitor& monitor, LogBase& log);

// The settings of such a program, for an archive with these: an element for each.
Ref<ClsXml> makeSfxConfig(const ZipSettings& settings);

}  // namespace quarvel

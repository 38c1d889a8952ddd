#pragma once

#include <optional>
#include <vector>

#include "archive/tar/TarHeader.h"
#include "archive/tar/TarPatterns.h"
#include "io/IoParams.h"

namespace quarvel {

// What goes into an archive, and how its headers look.
struct TarContent {
    struct Root {
        XString pathPrefix, directory;
    };
    struct File {
        XString localPath;
        std::optional<XString> pathInTar;  // none: its own name, behind dirPrefix
    };
    std::vector<Root> roots;
    std::vector<File> files;

    TarPatterns patterns;
    XString dirPrefix;
    TarHeaderWriter::Format format = TarHeaderWriter::Format::gnu;
    std::optional<uint32_t> dirMode, fileMode, scriptMode;  // none: as on the disk
    uint32_t userId = 1000, groupId = 1000;
    XString userName, groupName;
};

enum class TarPacking { none, gzip, bzip2 };

// The archive takes the place of an old one when it is complete. It may stand in a folder that goes into it.
[[nodiscard]] bool writeTar(const TarContent& content, TarPacking packing, TextView path, const _qvIoParams& io,
                            LogBase& log);

// A Debian package: both archives behind a note of the format's version.
[[nodiscard]] bool createDebianPackage(TextView controlPath, TextView dataPath, TextView packagePath, LogBase& log);

}  // namespace quarvel

#pragma once

#include "archive/tar/TarUnpacker.h"
#include "io/IoParams.h"

namespace quarvel {

class _qvDataSource;
class _qvOutput;

// Archives in a source that can go to any place: a file, or memory.

// Unpacks, or only counts the entries. Gives their number, -1 after a failure. The listing, where the settings ask for
// one, replaces what the text holds.
int untar(_qvDataSource& source, const UntarSettings& settings, bool extracts, StringBuffer& listing,
          const _qvIoParams& io, LogBase& log);

// Gives the data of the first entry whose path matches; an empty pattern matches all.
[[nodiscard]] bool untarFirstMatching(_qvDataSource& source, const UntarSettings& settings, TextView pattern,
                                      _qvOutput& out, const _qvIoParams& io, LogBase& log);

// Every header as XML, in verbose mode also as it stands there.
[[nodiscard]] bool listTar(_qvDataSource& source, TextView charset, StringBuffer& out, const _qvIoParams& io,
                           LogBase& log);

}  // namespace quarvel

#pragma once

#include <memory>

#include "crypto/hash/Digest.h"
#include "crypto/hash/HashNames.h"

namespace quarvel {

// Digests chosen by number (HashId). They write as many bytes as hashLen says for it. A number without a digest of
// its own means SHA-1; HAVAL, which has settings, is computed with its class.

void doHash(const void* data, size_t size, int hashId, uint8_t* out);
// Appends the digest.
void doHashToDb(const void* data, size_t size, int hashId, DataBuffer& out);
void doHashBufferSet(const _qvBufferSet& set, int hashId, uint8_t* out);
// Everything that a source delivers; the digest is appended. Refuses numbers without a digest.
bool hashDataSource(_qvDataSource& source, int hashId, DataBuffer* copy, DataBuffer& out, ProgressMonitor* monitor,
                    LogBase& log);

// For a message that comes in pieces.
std::unique_ptr<Digest> createDigest(int hashId);

}  // namespace quarvel

#pragma once

#include <memory>

#include "crypto/hash/Digest.h"
#include "crypto/hash/HashNames.h"

namespace quarvel {

// Digests chosen by number (HashId). They write as many bytes as hashLen says for it. A number without a digest of
// its own means SHA-1; HAVAL, which has settings, is computed with its class.

void doHash(const void* data, size_t size, uint8_t* out, int hashId);
// Appends the digest.
void doHashToDb(const void* data, size_t size, DataBuffer& out, int hashId);
void doHashBufferSet(const _qvBufferSet& set, uint8_t* out, int hashId);
// Everything that a source delivers; the digest is appended. Refuses numbers without a digest.
bool hashDataSource(_qvDataSource& source, DataBuffer& out, DataBuffer* copy, int hashId, ProgressMonitor* monitor,
                    LogBase& log);

// For a message that comes in pieces.
std::unique_ptr<Digest> createDigest(int hashId);

}  // namespace quarvel

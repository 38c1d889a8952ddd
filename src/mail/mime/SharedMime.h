#pragma once

#include "core/HeapTally.h"
#include "core/Ref.h"
#include "mail/mime/MimeMessage2.h"

namespace quarvel {

// A message that several objects work on, each with the id of its own part. Its lock guards every part.
class SharedMime final : public RefCountedObject {
public:
    SharedMime() { m_root.joinIndex(&m_index); }

    MimeMessage2& root() { return m_root; }
    // None when the part is no longer in the message.
    MimeMessage2* findPart(uint64_t id) const {
        auto found = m_index.find(id);
        return found == m_index.end() ? nullptr : found->second;
    }

    SharedHeapSize heapSize;

private:
    MimeMessage2::Index m_index;  // outlives the parts, which take their leave of it
    MimeMessage2 m_root;
};

}  // namespace quarvel

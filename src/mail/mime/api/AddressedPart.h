#pragma once

#include <optional>

#include "mail/mime/api/Mime.h"

namespace quarvel {

// The part that an object is on, for a scope in which nobody else uses the message.
class ClsMime::Addressed {
public:
    // How much of the message may grow or shrink meanwhile.
    enum Reach {
        partAlone,
        partsToo,
        newContent  // the same, and who signed or encrypted the old one is forgotten
    };

    Addressed(ClsMime& object, LogBase& log, Reach reach = partAlone);
    ~Addressed();

    MimeMessage2& operator*() const { return *m_part; }
    MimeMessage2* operator->() const { return m_part; }

private:
    size_t heapSize() const { return m_part->getHeapSize(m_reach != partAlone); }

    CritSecExitor m_objectLock;
    Ref<SharedMime> m_message;
    std::optional<CritSecExitor> m_messageLock;
    MimeMessage2* m_part;
    const Reach m_reach;
    size_t m_sizeBefore;
};

}  // namespace quarvel

#pragma once

#include <functional>
#include <span>

#include "core/PtrArray.h"
#include "io/Output.h"

namespace quarvel {

// One mail on its way: from whom, to whom, and what.
struct SmtpSend {
    StringBuffer reversePath;  // whom servers tell of trouble
    ExtPtrArraySb recipients;  // one address each
    // The mail, as bytes of the caller or by a function that writes it. Line ends and dots may be as they are.
    std::span<const uint8_t> mime;
    std::function<bool(_qvOutput& out, const _qvIoParams& io, LogBase& log)> write;
    bool verifyOnly = false;  // asks the server for its opinion of the recipients, and sends nothing

    // What came of it. Several mails may be sent with one record, which then has the addresses of all.
    ExtPtrArraySb badAddresses;       // that the server refused
    ExtPtrArraySb acceptedAddresses;  // to which the mail went
    // The connection ended before the mail was sent: it can be tried once more, on a new one.
    bool serverClosing = false;
};

}  // namespace quarvel

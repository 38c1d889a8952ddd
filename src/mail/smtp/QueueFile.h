#pragma once

#include "mail/smtp/SmtpSettings.h"
#include "net/transport/ConnectionSettings.h"

namespace quarvel {

// A mail that waits for a service to send it: its addresses and how to reach the server stand in header fields before
// it, the confidential ones encrypted. The service has the key of the deployment, and both stand in the user's
// settings:
//
//     [LOCAL_MACHINE/Software/quarvel/Spoolq]
//     QueueDir = /var/spool/mails
//     QueueKey = ...
struct QueueFile {
    StringBuffer from, bounceAddress, recipients;  // the last are many, with commas between
    SmtpSettings smtp;
    ConnectionSettings connection;
    bool sendIndividual = true, autoGenMessageId = true;

    // Writes a new file for the service.
    [[nodiscard]] bool save(TextView mime, LogBase& log) const;
    // Reads one, into settings that may have been there; what it doesn't name keeps its default. The mail is in the
    // text that was given.
    [[nodiscard]] bool load(TextView file, TextView& mime, LogBase& log);
    static bool isOne(TextView text);
};

}  // namespace quarvel

/*
 * Runs an IMAP session against a script instead of a server. begin() connects the session to a
 * ScriptedCarrier whose callback compares what is sent with a list of Reply entries and feeds the
 * matching answer back under the current tag. It has to run before the helpers that send commands,
 * and may run again for a new connection. The other helpers turn results, logs and progress into
 * plain strings that tests can compare.
 */
#pragma once

#include <gtest/gtest.h>

#include "ScriptedCarrier.h"
#include "core/Logger.h"
#include "mail/imap/ImapSession.h"

namespace quarvel {

// Plays a server: for each line that begins so behind its tag, what comes back. "$" stands for the tag, "<said>" for
// what was said. A line in the middle of a command has no tag; "" answers it.
struct Reply {
    // Only views: the text behind them must live as long as the connection is used. An empty "to"
    // matches everything, and the first match wins, so special entries go before general ones.
    std::string_view to, answer;
};

struct ImapFixture : testing::Test, ProgressEvent {
    Ref<ScriptedCarrier> peer;
    _qvImap session;
    ProgressMonitor monitor{this, 0, 100, 0};
    SocketParams io{&monitor};
    _qvLogger log;
    std::string progress;

    void ProgressInfo(const char*, const char* value) override { progress.append(value).append("\n"); }

    // Returns whether the session accepted the connection. The default greeting, PREAUTH, means
    // the user is already logged in.
    bool begin(std::vector<Reply> script, size_t pieces = SIZE_MAX, std::string_view greeting = "* PREAUTH hello\r\n") {
        peer = makeRef<ScriptedCarrier>();
        peer->pieces = pieces;
        peer->arrives(greeting);
        peer->answer = [this, script, tag = std::string()](std::string_view sent) mutable {
            // "aaab NOOP" has its blank at index 4, so "aaab" becomes the tag. Other lines keep
            // the tag of the command they belong to.
            const bool isNew = sent.size() > 5 && sent[4] == ' ';
            if (isNew) tag = sent.substr(0, 4);
            const std::string_view words = isNew ? sent.substr(5) : sent;
            for (const Reply& reply : script) {
                if (!words.starts_with(reply.to)) continue;
                std::string answer(reply.answer);
                for (size_t at; (at = answer.find('$')) != answer.npos;) answer.replace(at, 1, tag);
                constexpr std::string_view said = "<said>";
                // Leaves out the CRLF and moves on behind the inserted text, so that this text is
                // not searched again.
                for (size_t at = 0; (at = answer.find(said, at)) != answer.npos; at += words.size() - 2)
                    answer.replace(at, said.size(), words.substr(0, words.size() - 2));
                return peer->arrives(answer);
            }
            // A command without an entry simply succeeds; an unmatched line within a command gets
            // no answer.
            if (isNew) peer->arrives(tag + " OK done\r\n");
        };
        session.settings.change([](auto& all) {
            all.authMethod = "NONE";
            all.keepSessionLog = true;
        });
        // Set by hand, so tests can fetch without selecting a mailbox first.
        session.state.change([](auto& all) { all.isSelected = true; });
        return session.useConnection(makeRef<Socket2>(peer), io, log);
    }
    std::string logged() {
        StringBuffer text, sessionLog;
        log.LastErrorText(text);
        session.getSessionLog(sessionLog);
        return std::string(text.view()) + std::string(sessionLog.view()) + progress +
               std::string(session.state.snapshot().lastCommand.view());
    }
    std::string list() {
        std::vector<ImapMailbox> found;
        if (!session.listMailboxes("", "%", false, found, io, log)) return "failed";
        std::string names;
        for (auto& mailbox : found) names.append(mailbox.name.view()).append(";");
        return names;
    }
    std::string search(std::string_view criteria) {
        MessageNumbers found;
        StringBuffer text;
        if (!session.search(criteria, true, found, io, log)) return "failed";
        writeMessageSet(found, text);
        return std::string(text.view());
    }
};

}  // namespace quarvel

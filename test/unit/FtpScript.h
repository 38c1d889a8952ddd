/*
 * Plays the server side of an FTP dialogue on a thread of its own, so that a test can fix each
 * reply and later read back what the client sent. The thread takes one caller at a time, reads a
 * command line, looks it up in the table and plays the answer in a fixed order: first reply, data
 * connection, last reply, closing. A transfer needs a PASV before it, as that opens the listener
 * on which its data connection is accepted. The lines heard and the bytes received gather under a
 * lock until the test takes them.
 */
#pragma once

#include <gtest/gtest.h>

#include <map>
#include <mutex>
#include <thread>

#include "net/conn/Socket2.h"

namespace quarvel {

// An FTP server that says what a test wants, by command or by whole line. What is not in the table gets "200 OK".
//
//     FtpScript server;
//     server.answers["RETR"] = {.first = "150 Here it comes (5 bytes)", .data = "hello", .last = "226 Done"};
class FtpScript {
public:
    // Tests fill this by position as well as by name, so the order of the first three fields
    // counts.
    struct Answer {
        std::string first = "200 OK";
        std::optional<std::string> data = {};  // that are sent; "" for those that are received
        std::string last = {};
        bool closes = false;  // the control connection, after the last reply
        int lastAfterMs = 0;
        bool cutsData = false;  // the data connection, before anything goes over it
        bool dribbles = false;  // the first reply, a byte each 50 ms
    };
    std::map<std::string, Answer> answers{{"FEAT", {"211 REST STREAM SIZE"}}, {"REST", {"350 OK"}}};
    std::string greeting = "220 Ready";
    int port = 0;

    FtpScript() {
        EXPECT_TRUE(m_listener.listenOnPort(port, 10, {}, m_io, m_log));
        m_thread = std::thread([this] {
            LogNull log;
            while (m_listener.waitReadable(0, SocketParams(), log)) {
                const Ref<Socket2> caller = m_listener.acceptNextConnectionHB(false, {}, 1000, SocketParams(), log);
                if (!caller) break;
                serve(*caller, log);
            }
        });
    }
    // The flag comes first: serve() looks at it between commands, and each 50 ms while the client
    // is silent, and closing the listener alone wouldn't end it. The join must come before the
    // members that the thread uses are gone.
    ~FtpScript() {
        m_ended = true;
        m_listener.sockCloseNoLog(Socket2::Closing::abortive, 10);
        m_thread.join();
    }

    // What was said to it, and what it got as data.
    std::string heard() {
        std::lock_guard lock(m_lock);
        return std::exchange(m_heard, {});
    }
    std::string received() {
        std::lock_guard lock(m_lock);
        return std::exchange(m_received, {});
    }

private:
    // An empty text sends nothing and counts as sent, which is how an answer leaves out a reply.
    bool say(Socket2& to, const std::string& text, LogBase& log) {
        return text.empty() || to.sendFewBytes(TextView(text + "\r\n"), 5000, SocketParams(), log);
    }
    void serve(Socket2& caller, LogBase& log) {
        SocketParams io;
        StringBuffer line;
        Socket2 dataListener;
        int dataPort = 0;
        say(caller, greeting, log);
        while (!m_ended) {
            if (!caller.waitReadable(50, io, log)) {
                if (io.hasNonTimeoutError()) return;
                continue;
            }
            if (!caller.receiveUntilMatchSb(StringBuffer("\r\n"), line, 5000, io, log)) return;
            line.trimTrailingCRLFs();
            const std::string all(line.view()), word = all.substr(0, all.find(' '));
            Answer answer;
            {
                std::lock_guard lock(m_lock);
                m_heard += all + "\n";
                // The whole line goes before its first word: with entries for both, "STOR b" takes
                // its own and "STOR c" that of STOR.
                const auto found = answers.contains(all) ? answers.find(all) : answers.find(word);
                if (found != answers.end()) answer = found->second;
            }
            if (word == "PASV" && answer.first == "200 OK") {
                dataPort = 0;
                EXPECT_TRUE(dataListener.listenOnPort(dataPort, 1, {}, io, log));
                // The port goes out as two bytes, the high one first: 50000 becomes 195,80, as 195
                // * 256 + 80 = 50000.
                answer.first =
                    "227 (127,0,0,1," + std::to_string(dataPort / 256) + "," + std::to_string(dataPort % 256) + ")";
            }
            for (size_t i = 0; answer.dribbles && i < answer.first.size(); ++i) {
                if (!caller.sendFewBytes(TextView(answer.first.substr(i, 1)), 5000, io, log)) return;
                std::this_thread::sleep_for(std::chrono::milliseconds(50));
            }
            // After a dribbled reply just the line end is missing. The space is there because
            // say() sends nothing for an empty text.
            say(caller, answer.dribbles ? " " : answer.first, log);
            if (answer.data) {
                const Ref<Socket2> data = dataListener.acceptNextConnectionHB(false, {}, 5000, io, log);
                if (data && answer.cutsData) {
                    data->sockCloseNoLog(Socket2::Closing::quick, 10);
                } else if (data && answer.data->empty()) {
                    DataBuffer got;
                    while (data->receiveBytes(65536, got, 5000, io, log)) {
                    }
                    std::lock_guard lock(m_lock);
                    m_received += got.text();
                } else if (data) {
                    std::ignore = data->sendFewBytes(TextView(*answer.data), 5000, io, log);  // who listens may leave
                }
                if (data) data->sockClose(Socket2::Closing::clean, 1000, nullptr, log);
            }
            if (answer.lastAfterMs) std::this_thread::sleep_for(std::chrono::milliseconds(answer.lastAfterMs));
            say(caller, answer.last, log);
            if (answer.closes) return caller.sockClose(Socket2::Closing::clean, 1000, nullptr, log);
        }
    }

    LogNull m_log;
    SocketParams m_io;
    Socket2 m_listener;
    std::mutex m_lock;
    std::string m_heard, m_received;
    std::atomic<bool> m_ended{false};
    std::thread m_thread;
};

}  // namespace quarvel

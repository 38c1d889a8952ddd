#pragma once

#include "core/Lock.h"
#include "core/ProgressEvent.h"

#include <string>
#include <utility>
#include <vector>

namespace quarvel {

class LogBase;

// Names and values of events, in the order in which they came.
class EventHistory : public QuarvelCritSec {
public:
    void add(const char* name, std::string value) {
        CritSecExitor lock(*this);
        m_events.emplace_back(name, std::move(value));
    }
    void clear() {
        CritSecExitor lock(*this);
        m_events.clear();
    }
    std::vector<std::pair<std::string, std::string>> events() const {
        CritSecExitor lock(*this);
        return m_events;
    }

private:
    std::vector<std::pair<std::string, std::string>> m_events;
};

// Stands between a request and whoever listens to it: passes events on, answers where nobody does, and remembers how
// far the request was. What a listener throws stays here.
class EventHistorian final : public ProgressEvent {
public:
    // For the next call, which may have no listener.
    void begin(ProgressEvent* listener) {
        clearHistory();
        m_listener = listener;
        abortAnswer = false;
    }
    void clearHistory() { m_history.clear(); }
    const EventHistory& history() const { return m_history; }
    uint32_t lastPercentDone() const { return m_lastPercentDone; }

    bool recording = false;    // keeps percentages, infos and amounts
    bool abortAnswer = false;  // where nobody listens

    bool wantsPercentages() const override { return recording || (m_listener && m_listener->wantsPercentages()); }
    void PercentDone(int percent, bool& abort) override;
    void AbortCheck(bool& abort) override;
    void ProgressInfo(const char* name, const char* value) override;
    void TaskCompleted(ClsTask& task) override { tell(&ProgressEvent::TaskCompleted, task); }
    void ReservedEvent6(const char* event) override { tell(&ProgressEvent::ReservedEvent6, event); }
    void SendByteCount(uint64_t sent, uint32_t bytesPerSecond) override;
    void RecvByteCount(uint64_t received, uint32_t bytesPerSecond) override;

    void DownloadFileBegin(const char* path, bool& skip) override {
        ask(&ProgressEvent::DownloadFileBegin, skip, path);
    }
    void DownloadFileEnd(const char* path, uint64_t bytes) override {
        tell(&ProgressEvent::DownloadFileEnd, path, bytes);
    }
    void DownloadDirCheck(const char* path, bool& skip) override { ask(&ProgressEvent::DownloadDirCheck, skip, path); }
    void UploadFileBegin(const char* path, bool& skip) override { ask(&ProgressEvent::UploadFileBegin, skip, path); }
    void UploadFileEnd(const char* path, uint64_t bytes) override { tell(&ProgressEvent::UploadFileEnd, path, bytes); }
    void UploadDirCheck(const char* path, bool& skip) override { ask(&ProgressEvent::UploadDirCheck, skip, path); }
    void DeleteDirCheck(const char* path, bool& skip) override { ask(&ProgressEvent::DeleteDirCheck, skip, path); }
    void DeleteFileCheck(const char* path, bool& skip) override { ask(&ProgressEvent::DeleteFileCheck, skip, path); }

    void HttpChunkedResponse() override { tell(&ProgressEvent::HttpChunkedResponse); }
    void HttpReceiveBegin() override { tell(&ProgressEvent::HttpReceiveBegin); }
    void HttpReceiveEnd(bool success) override { tell(&ProgressEvent::HttpReceiveEnd, success); }
    void HttpSendBegin() override { tell(&ProgressEvent::HttpSendBegin); }
    void HttpSendEnd(bool success) override { tell(&ProgressEvent::HttpSendEnd, success); }
    void HttpRedirect(const char* from, const char* to, bool& abort) override {
        ask(&ProgressEvent::HttpRedirect, abort, from, to);
    }

    void TarEntry(const char* path, uint64_t size, bool isDirectory, bool& skip) override {
        tell(&ProgressEvent::TarEntry, path, size, isDirectory, skip);
    }
    void EmailFetched(const char* subject, const char* from, const char* fromAddress, const char* returnPath,
                      const char* date, const char* uidl, int size) override {
        tell(&ProgressEvent::EmailFetched, subject, from, fromAddress, returnPath, date, uidl, size);
    }

private:
    template <class Event, class... Argument>
    void tell(Event event, Argument&&... arguments) {
        if (!m_listener) return;
        try {
            (m_listener->*event)(std::forward<Argument>(arguments)...);
        } catch (...) {
        }
    }
    // "Go on" where nobody answers.
    template <class Event, class... Argument>
    void ask(Event event, bool& answer, Argument... arguments) {
        answer = false;
        tell(event, arguments..., answer);
    }
    void record(const char* name, std::string value) {
        if (recording) m_history.add(name, std::move(value));
    }

    EventHistory m_history;
    ProgressEvent* m_listener = nullptr;
    uint32_t m_lastPercentDone = 0;
};

// A request that an object would run beside its caller. None does, since tasks do so for every method: who asks may
// always go on.
class _clsBgTask {
public:
    [[nodiscard]] bool checkBgTaskNotRunning(LogBase& log) const;

    bool running = false;
    EventHistorian historian;
};

}  // namespace quarvel

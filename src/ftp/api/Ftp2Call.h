#pragma once

#include "ftp/api/Ftp2.h"
#include "net/transport/api/PeerCall.h"

namespace quarvel {

// A method that talks to the server: it waits for its turn, and gives the session the object's settings. What the
// session has changed in them for good is the object's at the end.
//
//     Call call(*this, "Noop", progress);
//     return call.hasTurn() && call.engine.noop(call.io, call.log());
class ClsFtp2::Call : public PeerCall {
public:
    Call(ClsFtp2& ftp, TextView method, ProgressEvent* progress, int64_t total = 0);
    ~Call();

    // The frame of most methods: the work is given the session.
    template <class Work>
    bool run(Work work) {
        return finish(hasTurn() && work(engine, io, log()));
    }

    // Before a method that moves data. An HTTP proxy lets nobody connect to us.
    void prepareData();
    void logServerInfo();
    // Where a listener may veto one of many things.
    bool isVetoed(void (ProgressEvent::*check)(const char*, bool&), TextView path) const {
        bool skip = false;
        if (listener) (listener->*check)(std::string(path).c_str(), skip);
        return skip;
    }

    _qvFtp2& engine;
    ProgressEvent* const listener;
    bool connects = false;  // so that the object's ConnectFailReason is this call's

private:
    ClsFtp2& m_ftp;
    FtpSettings m_before;
};

template <class Work>
bool ClsFtp2::run(const char* method, ProgressEvent* progress, Work work) {
    return Call(*this, method, progress).run(work);
}

}  // namespace quarvel

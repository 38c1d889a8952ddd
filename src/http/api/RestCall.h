#pragma once

#include "http/api/RestAuth.h"
#include "net/transport/api/PeerCall.h"

namespace quarvel {

// A method that uses the connection: it waits for its turn, and gives the exchange the object's settings.
//
//     Call call(*this, "ReadRespBodyBinary", progress);
//     return call.run([&] { return call.exchange.readResponseBody(out, call.io, call.log()); });
class ClsRest::Call : public PeerCall {
public:
    Call(ClsRest& rest, TextView method, ProgressEvent* progress);
    ~Call();

    template <class Work>
    bool run(Work work) {
        return finish(hasTurn() && work());
    }
    RestExchange& exchange;
    // A reader on another thread: the program's own waits for the method.
    bool isTask() const { return m_isTask; }

    // Gives the exchange what the next request carries and who signs it, and gives back the path with its parameters
    // put in. At the end the object takes over what the request has added, unless the application has changed something
    // meanwhile.
    StringBuffer takeRequest(const XString& path);
    // A whole request, and its answer as text: "OK" or "FAIL" where a stream took the body. Replaces the output.
    bool fullRequest(const XString& verb, const XString& path, const RestBody& body, XString& out);

private:
    ClsRest& m_rest;
    const bool m_isTask;
    bool m_tookRequest = false, m_hadLentFields = false;
    uint32_t m_changes = 0;
    std::optional<StreamSink> m_sink;
    RestSigning m_signing;
};

}  // namespace quarvel

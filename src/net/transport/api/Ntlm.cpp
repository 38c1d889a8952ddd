#include "net/transport/api/Ntlm.h"

#include "core/MethodFrame.h"
#include "text/Encode.h"

namespace quarvel {

void ClsNtlm::State::decode(const XString& text, DataBuffer& out, LogBase& log) const {
    _clsEncode::decodeById(encoding, text, out, false, log);
}

void ClsNtlm::State::encode(const DataBuffer& bytes, XString& out) const {
    StringBuffer text;
    _clsEncode::encodeById(encoding, bytes.bytes(), text);
    out.setFromUtf8(text);
}

void ClsNtlm::get(XString NtlmLogin::*field, XString& out) const {
    m_state.read([&](auto& state) { out = state.login.*field; });
}

void ClsNtlm::put(XString NtlmLogin::*field, const XString& value) {
    m_state.change([&](auto& state) { state.login.*field = value; });
}

void ClsNtlm::get(XString NtlmTarget::*field, XString& out) const {
    m_state.read([&](auto& state) { out = state.login.target.*field; });
}

void ClsNtlm::put(XString NtlmTarget::*field, const XString& value) {
    m_state.change([&](auto& state) { state.login.target.*field = value; });
}

void ClsNtlm::getBytes(DataBuffer NtlmLogin::*field, XString& out) const {
    m_state.read([&](auto& state) { state.encode(state.login.*field, out); });
}

// Nothing, or exactly eight bytes.
void ClsNtlm::putChallenge(DataBuffer NtlmLogin::*field, const XString& text) {
    LogNull log;
    m_state.change([&](auto& state) {
        DataBuffer bytes;
        state.decode(text, bytes, log);
        if (!text.isEmpty()) bytes.appendCharN(0, 8);
        bytes.setDataSize(text.isEmpty() ? 0 : 8);
        state.login.*field = std::move(bytes);
    });
}

void ClsNtlm::put_ClientChallenge(const XString& challenge) {
    putChallenge(&NtlmLogin::clientChallenge, challenge);
    m_state.change([](auto& state) { state.login.forgetClient(); });
}

void ClsNtlm::get_EncodingMode(XString& out) const {
    out.setFromUtf8(_clsEncode::encodingIdToName(m_state.read([](auto& state) { return state.encoding; })));
}

void ClsNtlm::put_EncodingMode(const XString& name) {
    const int id = _clsEncode::encodingIdFromName(name);
    if (id) m_state.change([=](auto& state) { state.encoding = id; });
}

void ClsNtlm::get_Flags(XString& out) const {
    StringBuffer letters;
    ntlmFlagsToLetters(m_state.read([](auto& state) { return state.login.flags; }), letters);
    out.setFromUtf8(letters);
}

void ClsNtlm::put_Flags(const XString& letters) {
    m_state.change([&](auto& state) { state.login.flags = ntlmFlagsFromLetters(letters); });
}

int ClsNtlm::get_NtlmVersion() const {
    return m_state.read([](auto& state) { return state.login.version; });
}

void ClsNtlm::put_NtlmVersion(int version) {
    m_state.change([=](auto& state) { state.login.version = version == 2 ? 2 : 1; });
}

int ClsNtlm::get_OemCodePage() const {
    return m_state.read([](auto& state) { return state.login.oemCodePage; });
}

void ClsNtlm::put_OemCodePage(int codePage) {
    m_state.change([=](auto& state) { state.login.oemCodePage = codePage; });
}

void ClsNtlm::get_Password(XString& out) const {
    LogNull log;
    out.setSecure(true);
    m_state.read([&](auto& state) { state.password.getSecString(state.passwordKey, out, log); });
}

void ClsNtlm::put_Password(const XBurnAfterUsing& password) {
    LogNull log;
    m_state.change([&](auto& state) { state.password.setSecString(state.passwordKey, password, log); });
}

bool ClsNtlm::GenType1(XString& out) {
    MethodFrame frame(*this, "GenType1");
    DataBuffer message;
    const bool made = m_state.change([&](auto& state) {
        const bool success = state.login.genType1(message, frame.log());
        state.encode(message, out);
        return success;
    });
    frame.log().LogDataX("msg", out);
    return frame.finish(made);
}

bool ClsNtlm::GenType2(const XString& type1, XString& out) {
    MethodFrame frame(*this, "GenType2");
    return frame.finish(m_state.change([&](auto& state) {
        DataBuffer hello, message;
        state.decode(type1, hello, frame.log());
        if (!state.login.genType2(hello.bytes(), message, frame.log())) return false;
        state.encode(message, out);
        return true;
    }));
}

bool ClsNtlm::GenType3(const XString& type2, XString& out) {
    MethodFrame frame(*this, "GenType3");
    return frame.finish(m_state.read([&](auto& state) {
        DataBuffer challenge, message;
        state.decode(type2, challenge, frame.log());
        NtlmLogin login(state.login);
        state.password.getSecString(state.passwordKey, login.password, frame.log());
        if (!login.genType3(challenge.bytes(), message, frame.log())) return false;
        state.encode(message, out);
        return true;
    }));
}

bool ClsNtlm::LoadType3(const XString& type3) {
    MethodFrame frame(*this, "LoadType3");
    return frame.finish(m_state.change([&](auto& state) {
        DataBuffer proof;
        state.decode(type3, proof, frame.log());
        return state.login.loadType3(proof.bytes(), frame.log());
    }));
}

bool ClsNtlm::CompareType3(const XString& type3a, const XString& type3b) {
    MethodFrame frame(*this, "CompareType3");
    return frame.finish(m_state.read([&](auto& state) {
        DataBuffer a, b;
        state.decode(type3a, a, frame.log());
        state.decode(type3b, b, frame.log());
        return NtlmLogin::compareType3(a.bytes(), b.bytes(), frame.log());
    }));
}

template <class Message, class... Settings>
bool ClsNtlm::parse(const char* method, const XString& text, XString& out, const Settings&... settings) {
    MethodFrame frame(*this, method);
    DataBuffer bytes;
    m_state.read([&](auto& state) { state.decode(text, bytes, frame.log()); });
    Message message;
    if (!message.parse(bytes.bytes(), settings..., frame.log())) return frame.finish(false);
    message.toXml(out);
    return frame.finish(true);
}

bool ClsNtlm::ParseType1(const XString& type1, XString& out) { return parse<NtlmType1>("ParseType1", type1, out); }

bool ClsNtlm::ParseType2(const XString& type2, XString& out) {
    return parse<NtlmType2>("ParseType2", type2, out, NtlmType2::everything);
}

bool ClsNtlm::ParseType3(const XString& type3, XString& out) {
    return parse<NtlmType3>("ParseType3", type3, out, get_OemCodePage());
}

bool ClsNtlm::SetFlag(const XString& letter, bool on) {
    MethodFrame frame(*this, "SetFlag", MethodFrame::brief);
    const uint32_t flag = ntlmFlagsFromLetters(letter.view().substr(0, 1));
    m_state.change([=](auto& state) { state.login.flags = on ? state.login.flags | flag : state.login.flags & ~flag; });
    return true;
}

}  // namespace quarvel

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "net/conn/api/SocketCall.h"
#include "net/transport/WakeOnLan.h"
#include "text/Encode.h"

namespace quarvel {

bool ClsSocket::SendBytes(const DataBuffer& bytes, ProgressEvent* progress) {
    Call call(*this, "SendBytes", Call::sending, progress, int64_t(bytes.getSize()));
    return call.finishAndRelease(call.begin() && call.send(bytes.bytes(), "SendBytes"));
}

bool ClsSocket::SendBd(ClsBinData& data, int64_t offset, int64_t count, ProgressEvent* progress) {
    DataBuffer bytes;
    data.read([&](const DataBuffer& all) {
        return bytes.appendRange(all, size_t(offset), count ? size_t(count) : SIZE_MAX);
    });
    Call call(*this, "SendBd", Call::sending, progress, int64_t(bytes.getSize()));
    if (bytes.isEmpty()) call.log().LogError("Nothing to send.");
    return call.finishAndRelease(call.begin() && call.send(bytes.bytes(), "SendBytes"));
}

bool ClsSocket::SendBytesENC(const XString& text, const XString& encoding, ProgressEvent* progress) {
    DataBuffer bytes;
    _clsEncode encoder;
    encoder.put_EncodingMode(encoding);
    LogNull quiet;
    const bool decoded = encoder.decodeString(text, bytes, true, quiet);
    Call call(*this, "SendBytesENC", Call::sending, progress, int64_t(bytes.getSize()));
    if (!call.takeSide()) return call.finish(false);
    if (!decoded) return call.finish(call.fail(notConvertible, "Failed to decode input string."));
    return call.finishAndRelease(call.hasConnection() && call.send(bytes.bytes(), "SendBytes"));
}

bool ClsSocket::sendText(Call& call, const XString& text) {
    if (!call.begin()) return false;
    if (text.isEmpty()) return call.fail(nothingToDo, "Size of data to send is zero.");
    XString charset;
    get_StringCharset(charset);
    DataBuffer bytes;
    const bool converted = text.getConvertedByNameBom(charset, false, bytes);
    if (!converted) call.log().LogDataX("StringCharset", charset);
    if (!converted) return call.fail(notConvertible, "Failed to convert to StringCharset");
    if (bytes.isEmpty()) return call.fail(notConvertible, "Size of data to send is zero..");
    if (call.log().isVerbose()) {
        constexpr size_t mostShown = 256;
        call.log().LogDataInt64("sizeUtf8", int64_t(text.getSizeUtf8()));
        call.log().LogDataX("charset", charset);
        if (bytes.getSize() <= mostShown) call.log().LogDataHexDb("bytesToSend", bytes);
    }
    call.monitor().progressReset(int64_t(bytes.getSize()));
    return call.send(bytes.bytes(), "SendString");
}

bool ClsSocket::SendString(const XString& text, ProgressEvent* progress) {
    Call call(*this, "SendString", Call::sending, progress);
    return call.finishAndRelease(sendText(call, text));
}

bool ClsSocket::SendSb(ClsStringBuilder& text, ProgressEvent* progress) {
    Call call(*this, "SendSb", Call::sending, progress);
    return call.finishAndRelease(sendText(call, text.copy()));
}

bool ClsSocket::sendNumber(const char* method, uint32_t value, uint32_t size, bool bigEndian, ProgressEvent* progress) {
    constexpr int64_t total = 4;
    DataBuffer bytes;
    for (uint32_t i = 0; i < size; ++i) bytes.appendChar(uint8_t(value >> 8 * (bigEndian ? size - 1 - i : i)));
    Call call(*this, method, Call::sending, progress, total);
    return call.finishAndRelease(call.begin() && call.sendNumber(bytes, method));
}

bool ClsSocket::SendByte(int64_t value, ProgressEvent* progress) {
    return sendNumber("SendByte", uint32_t(value), 1, true, progress);
}

bool ClsSocket::SendInt16(int64_t value, bool bigEndian, ProgressEvent* progress) {
    return sendNumber("SendInt16", uint32_t(value), 2, bigEndian, progress);
}

bool ClsSocket::SendInt32(int64_t value, bool bigEndian, ProgressEvent* progress) {
    return sendNumber("SendInt32", uint32_t(value), 4, bigEndian, progress);
}

// BigEndian turns the order round here, as in ReceiveCount.
bool ClsSocket::SendCount(int64_t count, ProgressEvent* progress) {
    if (count > UINT32_MAX) {
        MethodFrame frame(*this, "SendCount");
        return fail(frame.log(), "The count takes more than four bytes.");
    }
    return sendNumber("SendCount", uint32_t(count), 4, !m_bigEndian, progress);
}

bool ClsSocket::SendWakeOnLan(const XString& macAddress, int port, const XString& broadcastAddress) {
    MethodFrame frame(*this, "SendWakeOnLan", MethodFrame::brief);
    return sendWakeOnLan(macAddress, port, broadcastAddress, {}, frame.log());
}

bool ClsSocket::SendWakeOnLan2(const XString& macAddress, int port, const XString& broadcastAddress,
                               const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "SendWakeOnLan2", MethodFrame::brief);
    return sendWakeOnLan(macAddress, port, broadcastAddress, password, frame.log());
}

}  // namespace quarvel

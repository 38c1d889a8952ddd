#include "api/BinData.h"
#include "io/FileSys.h"
#include "net/conn/api/SocketCall.h"
#include "text/Encode.h"

namespace quarvel {

// Bytes and numbers

namespace {

bool encode(const DataBuffer& bytes, const XString& encoding, XString& out, LogBase& log) {
    _clsEncode encoder;
    encoder.put_EncodingMode(encoding);
    return bytes.isEmpty() || encoder.encodeBinary(bytes, out, true, log);
}

}  // namespace

bool ClsSocket::receiveSome(Call& call, DataBuffer& out) {
    return call.receiveOnce(out, "ReceiveBytes0", "ReceiveBytes") || call.explainFailure();
}

bool ClsSocket::ReceiveBytes(DataBuffer& out, ProgressEvent* progress) {
    out.clear();
    Call call(*this, "ReceiveBytes", Call::receiving, progress);
    return call.finish(call.begin() && receiveSome(call, out));
}

bool ClsSocket::ReceiveBd(ClsBinData& out, ProgressEvent* progress) {
    Call call(*this, "ReceiveBd", Call::receiving, progress);
    DataBuffer bytes;
    const bool success = call.begin() && receiveSome(call, bytes);
    out.append(bytes);
    return call.finish(success);
}

bool ClsSocket::ReceiveBytesENC(const XString& encoding, XString& out, ProgressEvent* progress) {
    Call call(*this, "ReceiveBytesENC", Call::receiving, progress);
    DataBuffer bytes;
    return call.finish(call.begin() && receiveSome(call, bytes) && encode(bytes, encoding, out, call.log()));
}

bool ClsSocket::ReceiveBytesToFile(const XString& path, ProgressEvent* progress) {
    Call call(*this, "ReceiveBytesToFile", Call::receiving, progress);
    DataBuffer bytes;
    if (!call.begin() || !receiveSome(call, bytes)) return call.finish(false);
    if (FileSys::appendToFile(path, bytes.getData(), bytes.getSize(), call.log())) return call.finish(true);
    call.giveBack(bytes.bytes());
    return call.finish(false);
}

bool ClsSocket::ReceiveBytesN(uint32_t count, DataBuffer& out, ProgressEvent* progress) {
    out.clear();
    Call call(*this, "ReceiveBytesN", Call::receiving, progress, count);
    return call.finish(call.begin() && call.receiveN(count, out));
}

bool ClsSocket::ReceiveBdN(uint32_t count, ClsBinData& out, ProgressEvent* progress) {
    Call call(*this, "ReceiveBdN", Call::receiving, progress, count);
    DataBuffer bytes;
    const bool success = call.begin() && call.receiveN(count, bytes);
    out.append(bytes);
    return call.finish(success);
}

// A number or a text is given whole or not at all: what had come of it waits for the next call.
bool ClsSocket::receiveWhole(Call& call, uint32_t count, DataBuffer& out) {
    if (call.receiveN(count, out)) return true;
    call.giveBack(out.bytes());
    return false;
}

bool ClsSocket::ReceiveNBytesENC(uint32_t count, const XString& encoding, XString& out, ProgressEvent* progress) {
    Call call(*this, "ReceiveNBytesENC", Call::receiving, progress, count);
    DataBuffer bytes;
    return call.finish(call.begin() && receiveWhole(call, count, bytes) && encode(bytes, encoding, out, call.log()));
}

bool ClsSocket::receiveNumber(Call& call, uint32_t size, bool bigEndian, uint32_t& out) {
    DataBuffer bytes;
    out = 0;
    if (!call.begin()) return false;
    if (!receiveWhole(call, size, bytes)) {
        out = uint32_t(bytes.getSize());
        return fail(call.log(), "Failed to receive bytes.");
    }
    for (uint32_t i = 0; i < size; ++i) out |= uint32_t(bytes.byteAt(i)) << 8 * (bigEndian ? size - 1 - i : i);
    return true;
}

bool ClsSocket::ReceiveByte(bool isUnsigned, ProgressEvent* progress) {
    Call call(*this, "ReceiveByte", Call::receiving, progress);
    uint32_t value;
    if (!receiveNumber(call, 1, true, value)) return call.finish(false);
    m_receivedInt = isUnsigned ? int(value) : int8_t(value);
    return call.finish(true);
}

bool ClsSocket::ReceiveInt16(bool bigEndian, bool isUnsigned, ProgressEvent* progress) {
    Call call(*this, "ReceiveInt16", Call::receiving, progress);
    uint32_t value;
    if (!receiveNumber(call, 2, bigEndian, value)) return call.finish(false);
    m_receivedInt = isUnsigned ? int(value) : int16_t(value);
    return call.finish(true);
}

bool ClsSocket::ReceiveInt32(bool bigEndian, ProgressEvent* progress) {
    Call call(*this, "ReceiveInt32", Call::receiving, progress);
    uint32_t value;
    if (!receiveNumber(call, 4, bigEndian, value)) return call.finish(false);
    m_receivedInt = int(value);
    return call.finish(true);
}

// BigEndian turns the order round here, as in SendCount: those who use it rely on that.
int ClsSocket::ReceiveCount(ProgressEvent* progress) {
    Call call(*this, "ReceiveCount", Call::receiving, progress);
    if (call.log().isVerbose()) call.log().LogDataBool("BigEndian", m_bigEndian);
    uint32_t value;
    const bool success = receiveNumber(call, 4, !m_bigEndian, value);
    if (!success) {
        call.log().LogError("Failed to receive 4 bytes for count");
        call.log().LogDataLong("receiveCount", value);
    }
    const int count = success ? int(value) : -1;
    call.finish(count != -1);
    return count;
}

bool ClsSocket::ReceiveUntilByte(int byte, DataBuffer& out, ProgressEvent* progress) {
    out.clear();
    Call call(*this, "ReceiveUntilByte", Call::receiving, progress);
    return call.finish(call.begin() && call.receiveUntilByte(byte, out));
}

bool ClsSocket::ReceiveUntilByteBd(int byte, ClsBinData& out, ProgressEvent* progress) {
    Call call(*this, "ReceiveUntilByteBd", Call::receiving, progress);
    DataBuffer bytes;
    const bool success = call.begin() && call.receiveUntilByte(byte, bytes);
    out.append(bytes);
    return call.finish(success);
}

}  // namespace quarvel

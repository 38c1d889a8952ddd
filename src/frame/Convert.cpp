#include "frame/Convert.h"

#include <node_buffer.h>

#include <cmath>
#include <cstdlib>

#include "core/MethodFrame.h"
#include "core/Unicode.h"
#include "frame/Host.h"

namespace quarvel::frame {

using namespace v8;

namespace {

constexpr size_t longText = 1 << 18, longestToReuse = 1 << 23;

// Long texts often stand outside of JavaScript's own memory, where they stay while the call lasts.
std::string_view textInPlace(Local<String> string) {
    if (size_t(string->Length()) < longText || !string->IsExternalOneByte()) return {};
    auto* resource = string->GetExternalOneByteStringResource();
    const std::string_view text(resource->data(), resource->length());
    return asciiRun(text) == text.size() ? text : std::string_view();
}

bool readText(const Place& place, Local<Value> value, Arguments& arguments) {
    Environment& environment = place.environment;
    const Param& param = place.param;
    const bool secret = param.secret;
    Isolate* isolate = environment.isolate();
    if (secret && refuseMissingSecret(place, value)) return false;
    Local<String> string;
    if (!value->ToString(isolate->GetCurrentContext()).ToLocal(&string)) return false;
    StringBuffer text;
    if (auto there = param.inPlace ? textInPlace(string) : std::string_view(); !there.empty()) {
        text.store().borrow(there.data(), there.size());
        return arguments.add(XString()).takeUtf8Sb(text);
    }
    text.setSecure(secret);
    auto size = size_t(string->Length());
    if (!secret && size >= longText && size <= environment.spareText.capacity())
        text.store().swap(environment.spareText);
    bool plain = string->IsOneByte();
    if (plain) {
        // Piece by piece, so that each is looked at while the cache has it.
        constexpr size_t piece = 1 << 15;
        uint8_t* to = text.store().makeRoom(size);
        for (size_t at = 0; plain && at < size; at += piece) {
            const size_t count = std::min(piece, size - at);
            copyOneByte(isolate, string, at, count, to + at);
            plain = asciiRun({reinterpret_cast<char*>(to + at), count}) == count;
        }
    }
    if (!plain) {
        size = utf8Length(isolate, string);
        char* to = reinterpret_cast<char*>(text.store().makeRoom(size));
        copyUtf8(isolate, string, to, size);
    }
    text.store().setSize(size);
    secret ? arguments.add(XBurnAfterUsing()).takeUtf8Sb(text) : arguments.add(XString()).takeUtf8Sb(text);
    return true;
}

bool readBytes(const Place& place, Local<Value> value, Arguments& arguments,
               std::vector<std::shared_ptr<BackingStore>>& holder) {
    if (!value->IsUint8Array()) return place.refuse("Buffer expected");
    auto array = value.As<Uint8Array>();
    DataBuffer& bytes = arguments.add(DataBuffer());
    if (array->ByteLength() == 0) return true;
    holder.push_back(array->Buffer()->GetBackingStore());
    bytes.borrowData(static_cast<uint8_t*>(holder.back()->Data()) + array->ByteOffset(), array->ByteLength());
    // Other threads may write to a shared buffer, and an event function may shrink one that can be resized.
    if (holder.back()->IsShared() || holder.back()->IsResizableByUserJavaScript()) bytes.store().makeOwned();
    return true;
}

bool readObject(const Place& place, Local<Value> value, Arguments& arguments) {
    if (place.param.optional && value->IsNullOrUndefined()) {
        arguments.add(Ref<ClsBase>());
        return true;
    }
    Wrapper* wrapper = place.environment.unwrap(place.param.cls, value);
    if (!wrapper) return place.refuse("Null object argument");
    arguments.add(wrapper->object);
    return true;
}

bool readDate(const Place& place, Local<Value> value, Arguments& arguments) {
    double ms;
    if (!value->NumberValue(place.environment.isolate()->GetCurrentContext()).To(&ms)) return false;
    if (!std::isfinite(ms) || std::fabs(ms) > 8.64e15) return place.refuse("Invalid Date");
    arguments.add(DateValue{int64_t(ms / 1000)});
    return true;
}

// A long text that JavaScript reads where it stands. The garbage collector is told of its size, or it would let many of
// them pile up.
class HandedOverText final : public String::ExternalOneByteStringResource {
public:
    HandedOverText(Isolate* isolate, XString text) : m_isolate(isolate), m_text(std::move(text)) {
        m_isolate->AdjustAmountOfExternalAllocatedMemory(int64_t(length()));
    }
    ~HandedOverText() override { m_isolate->AdjustAmountOfExternalAllocatedMemory(-int64_t(length())); }
    const char* data() const override { return m_text.getUtf8(); }
    size_t length() const override { return m_text.getSizeUtf8(); }

private:
    Isolate* m_isolate;
    XString m_text;
};

MaybeLocal<Value> makeText(Isolate* isolate, XString& text) {
    constexpr size_t limit = String::kMaxLength, worthHandingOver = 65536;
    size_t size = text.getSizeUtf8();
    if (size <= limit && text.is7bit()) {
        if (size >= worthHandingOver) {
            auto resource = std::make_unique<HandedOverText>(isolate, std::move(text));
            auto made = String::NewExternalOneByte(isolate, resource.get());
            if (!made.IsEmpty()) resource.release();  // the string deletes it
            return made.FromMaybe(Local<String>());
        }
        auto bytes = reinterpret_cast<const uint8_t*>(text.getUtf8());
        return String::NewFromOneByte(isolate, bytes, NewStringType::kNormal, int(size)).FromMaybe(Local<String>());
    }
    if (size <= limit)
        return String::NewFromUtf8(isolate, text.getUtf8(), NewStringType::kNormal, int(size))
            .FromMaybe(Local<String>());
    if (text.getNumChars() > limit) return {};
    auto units = reinterpret_cast<const uint16_t*>(text.getUtf16());
    return String::NewFromTwoByte(isolate, units, NewStringType::kNormal, int(text.getNumChars()))
        .FromMaybe(Local<String>());
}

MaybeLocal<Object> makeBuffer(Isolate* isolate, DataBuffer& bytes) {
    constexpr size_t worthHandingOver = 4096;
    size_t size = bytes.getSize();
    if (size > node::Buffer::kMaxLength) return {};
    if (size < worthHandingOver || bytes.isBorrowed())
        return node::Buffer::Copy(isolate, reinterpret_cast<const char*>(std::as_const(bytes).getData()), size);
    auto* held = new DataBuffer(std::move(bytes));
    held->minimizeMemory();
    // Freed by the garbage collector itself. A Buffer with a callback is freed when the event loop turns: too late for
    // a program that works in a long loop.
    auto store = ArrayBuffer::NewBackingStore(
        held->getData(), size, [](void*, size_t, void* hint) { delete static_cast<DataBuffer*>(hint); }, held);
    return node::Buffer::New(isolate, ArrayBuffer::New(isolate, std::move(store)), 0, size)
        .FromMaybe(Local<Uint8Array>());
}

Local<Value> failureValue(Isolate* isolate, const Member& member) {
    switch (member.result.kind) {
        case Kind::none:
            return Undefined(isolate);
        case Kind::boolean:
            return False(isolate);
        case Kind::integer:
        case Kind::unsignedInteger:
        case Kind::integer64:
        case Kind::number:
            return Integer::New(isolate, member.flags & succeedsUnlessNegative ? -1 : 0);
        case Kind::bytes:
            return node::Buffer::New(isolate, 0).ToLocalChecked();
        case Kind::text:
            if (member.flags & isProperty) return String::Empty(isolate);
            [[fallthrough]];
        default:
            return Null(isolate);
    }
}

}  // namespace

bool Place::refuse(const char* words) const {
    Isolate* isolate = environment.isolate();
    std::string text = std::string(words) + ": ";
    if (!(member.flags & isProperty)) text += "argument " + std::to_string(&param - member.params + 1) + " of ";
    text += member.name;
    Local<Function> wanted;
    if (param.kind == Kind::object &&
        environment.classTemplate(param.cls)->GetFunction(isolate->GetCurrentContext()).ToLocal(&wanted))
        text.append(" must be of class ") += *String::Utf8Value(isolate, wanted->GetName());
    throwTypeError(isolate, text.c_str());
    return false;
}

bool refuseCount(const Member& member, const FunctionCallbackInfo<Value>& info) {
    const std::string text = std::string("Wrong number of arguments: ") + member.name + " takes " +
                             std::to_string(member.paramCount) + ", not " + std::to_string(info.Length());
    throwTypeError(info.GetIsolate(), text.c_str());
    return false;
}

bool refuseMissingSecret(const Place& place, Local<Value> value) {
    return value->IsNullOrUndefined() && !place.refuse("A secret cannot be null or undefined");
}

bool readArgument(const Place& place, Local<Value> value, Arguments& arguments,
                  std::vector<std::shared_ptr<BackingStore>>& holder) {
    Isolate* isolate = place.environment.isolate();
    Local<Context> context = isolate->GetCurrentContext();
    switch (place.param.kind) {
        case Kind::boolean:
            arguments.add(value->BooleanValue(isolate));
            return true;
        case Kind::integer:
        case Kind::unsignedInteger:
        case Kind::integer64: {
            int64_t number;
            if (!value->IntegerValue(context).To(&number)) return false;
            // Without its upper bits a large number would be another one, which means something else.
            const Kind kind = place.param.kind;
            if (kind != Kind::integer64)
                number = std::clamp<int64_t>(number, INT32_MIN, kind == Kind::integer ? INT32_MAX : UINT32_MAX);
            arguments.add(number);
            return true;
        }
        case Kind::number: {
            double number;
            if (!value->NumberValue(context).To(&number)) return false;
            arguments.add(number);
            return true;
        }
        case Kind::text:
            return readText(place, value, arguments);
        case Kind::bytes:
            return readBytes(place, value, arguments, holder);
        case Kind::date:
            return readDate(place, value, arguments);
        case Kind::object:
            return readObject(place, value, arguments);
        case Kind::none:
            break;
    }
    return false;
}

void reuseArguments(Environment& environment, Arguments& arguments) {
    arguments.forEachText([&](XString& text) {
        ByteStore& store = text.getUtf8SbRw().store();
        if (store.isBorrowed() || store.isSecure() || store.capacity() < longText || store.capacity() > longestToReuse)
            return;
        store.clear();
        environment.spareText.swap(store);
    });
}

MaybeLocal<Value> makeValue(Environment& environment, const Member& member, Result& result, ClsBase& object) {
    Isolate* isolate = environment.isolate();
    bool delivered = result.success || member.result.kind == Kind::bytes || member.flags & isProperty;
    if (auto* truth = std::get_if<bool>(&result.value)) return Boolean::New(isolate, *truth);
    if (auto* number = std::get_if<int64_t>(&result.value)) return Number::New(isolate, double(*number));
    if (auto* number = std::get_if<double>(&result.value)) return Number::New(isolate, *number);
    if (!delivered) return failureValue(isolate, member);

    MaybeLocal<Value> made;
    if (auto* text = std::get_if<XString>(&result.value)) {
        made = makeText(isolate, *text);
    } else if (auto* bytes = std::get_if<DataBuffer>(&result.value)) {
        made = makeBuffer(isolate, *bytes).FromMaybe(Local<Object>());
    } else if (auto* date = std::get_if<DateValue>(&result.value)) {
        return Date::New(isolate->GetCurrentContext(), double(date->seconds) * 1000);
    } else if (auto* made = std::get_if<Ref<ClsBase>>(&result.value); made && *made) {
        return environment.makeObject(member.result.cls, *made);
    } else {
        return failureValue(isolate, member);
    }
    if (!made.IsEmpty()) return made;
    // The method's own log ends with its success.
    MethodFrame frame(object, member.name, MethodFrame::waiting);
    frame.log().LogError("The result is too large for the host.");
    frame.finish(false);
    return failureValue(isolate, member);
}

}  // namespace quarvel::frame

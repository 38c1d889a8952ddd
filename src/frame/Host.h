#pragma once

#include <node.h>

// V8 changes its interface from one version of Node.js to the next. What differs stands here.

namespace quarvel::frame {

#if V8_MAJOR_VERSION >= 13
template <class T>
v8::Local<v8::Object> holderOf(const v8::PropertyCallbackInfo<T>& info) {
    return info.HolderV2();
}
inline void copyOneByte(v8::Isolate* isolate, v8::Local<v8::String> from, size_t start, size_t count, uint8_t* to) {
    from->WriteOneByteV2(isolate, uint32_t(start), uint32_t(count), to);
}
inline size_t utf8Length(v8::Isolate* isolate, v8::Local<v8::String> text) { return text->Utf8LengthV2(isolate); }
inline void copyUtf8(v8::Isolate* isolate, v8::Local<v8::String> from, char* to, size_t size) {
    from->WriteUtf8V2(isolate, to, size, v8::String::WriteFlags::kReplaceInvalidUtf8);
}
#else
template <class T>
v8::Local<v8::Object> holderOf(const v8::PropertyCallbackInfo<T>& info) {
    return info.Holder();
}
inline void copyOneByte(v8::Isolate* isolate, v8::Local<v8::String> from, size_t start, size_t count, uint8_t* to) {
    from->WriteOneByte(isolate, to, int(start), int(count), v8::String::NO_NULL_TERMINATION);
}
inline size_t utf8Length(v8::Isolate* isolate, v8::Local<v8::String> text) { return size_t(text->Utf8Length(isolate)); }
inline void copyUtf8(v8::Isolate* isolate, v8::Local<v8::String> from, char* to, size_t size) {
    from->WriteUtf8(isolate, to, int(size), nullptr,
                    v8::String::NO_NULL_TERMINATION | v8::String::REPLACE_INVALID_UTF8);
}
#endif

// The native side of an object, in its only internal field.
#if V8_MAJOR_VERSION >= 14
inline void* nativeOf(v8::Local<v8::Object> object) { return object->GetAlignedPointerFromInternalField(0, 0); }
inline void setNative(v8::Local<v8::Object> object, void* native) {
    object->SetAlignedPointerInInternalField(0, native, 0);
}
#else
inline void* nativeOf(v8::Local<v8::Object> object) { return object->GetAlignedPointerFromInternalField(0); }
inline void setNative(v8::Local<v8::Object> object, void* native) {
    object->SetAlignedPointerInInternalField(0, native);
}
#endif

// Where a callback belongs that is called later: promises and AsyncLocalStorage ask for it.
class CallerContext {
public:
    explicit CallerContext(v8::Isolate* isolate) : m_resource(isolate, v8::Object::New(isolate), "quarvel.Task") {
#if V8_MAJOR_VERSION >= 13
        m_stores.Reset(isolate, isolate->GetContinuationPreservedEmbedderData());
#endif
    }

    void call([[maybe_unused]] v8::Isolate* isolate, v8::Local<v8::Function> callback, v8::Local<v8::Value> argument) {
#if V8_MAJOR_VERSION >= 13
        node::CallbackScope scope(isolate, m_resource.get_resource(),
                                  {m_resource.get_async_id(), m_resource.get_trigger_async_id()});
        isolate->SetContinuationPreservedEmbedderData(m_stores.Get(isolate));
        callback->Call(isolate->GetCurrentContext(), v8::Undefined(isolate), 1, &argument).IsEmpty();
#else
        m_resource.MakeCallback(callback, 1, &argument).IsEmpty();
#endif
    }

private:
    node::AsyncResource m_resource;
    v8::Global<v8::Value> m_stores;
};

}  // namespace quarvel::frame

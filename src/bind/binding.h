#pragma once

#include <array>
#include <tuple>
#include <type_traits>
#include <utility>

#include "core/Member.h"

// Makes a class's table of members from its member functions: see README.md.

namespace quarvel::binding {

// How a parameter of this type is described and read.
template <class T>
struct Input;

template <Kind kind, class Stored, class T>
struct PlainInput {
    static constexpr Param param{kind};
    static T get(const Arguments& arguments, size_t i) { return static_cast<T>(arguments.at<Stored>(i)); }
};
template <>
struct Input<bool> : PlainInput<Kind::boolean, bool, bool> {};
template <>
struct Input<int> : PlainInput<Kind::integer, int64_t, int> {};
template <>
struct Input<uint32_t> : PlainInput<Kind::unsignedInteger, int64_t, uint32_t> {};
template <>
struct Input<int64_t> : PlainInput<Kind::integer64, int64_t, int64_t> {};
template <>
struct Input<double> : PlainInput<Kind::number, double, double> {};
template <>
struct Input<const XString&> : PlainInput<Kind::text, XString, const XString&> {};
template <>
struct Input<TextView> {
    static constexpr Param param{Kind::text, false, nullptr, false, true};
    static TextView get(const Arguments& arguments, size_t i) { return arguments.at<XString>(i); }
};
template <>
struct Input<const XBurnAfterUsing&> {
    static constexpr Param param{Kind::text, false, nullptr, true};
    static const XBurnAfterUsing& get(const Arguments& arguments, size_t i) { return arguments.at<XBurnAfterUsing>(i); }
};
template <>
struct Input<const DataBuffer&> : PlainInput<Kind::bytes, DataBuffer, const DataBuffer&> {};

template <class C>
requires std::is_base_of_v<ClsBase, C>
struct Input<C&> {
    static constexpr Param param{Kind::object, false, &classKey<std::remove_const_t<C>>};
    static C& get(const Arguments& arguments, size_t i) { return static_cast<C&>(*arguments.at<Ref<ClsBase>>(i)); }
};
template <class C>
requires std::is_base_of_v<ClsBase, C>
struct Input<C*> {
    static constexpr Param param{Kind::object, true, &classKey<std::remove_const_t<C>>};
    static C* get(const Arguments& arguments, size_t i) { return static_cast<C*>(arguments.at<Ref<ClsBase>>(i).get()); }
};
// A date arrives as what the class works with: any type that is made from, and gives, Unix seconds in UTC.
template <class D>
concept DateType = requires(D date) {
    { D::fromUnixSeconds(int64_t()) } -> std::same_as<D>;
    { date.toUnixSeconds() } -> std::convertible_to<int64_t>;
};
template <DateType D>
struct Input<const D&> {
    static constexpr Param param{Kind::date};
    static D get(const Arguments& arguments, size_t i) {
        return D::fromUnixSeconds(arguments.at<DateValue>(i).seconds);
    }
};

// A last parameter that the method fills as its result.
template <class T>
inline constexpr Kind outputKind = Kind::none;
template <>
inline constexpr Kind outputKind<XString&> = Kind::text;
template <>
inline constexpr Kind outputKind<DataBuffer&> = Kind::bytes;
template <DateType D>
inline constexpr Kind outputKind<D&> = Kind::date;

template <class... T>
struct List {};

// Parts a parameter list into inputs, an output (or void) and whether a progress listener follows.
template <class Inputs, class... Rest>
struct Signature;
template <class... In>
struct Signature<List<In...>> {
    using Inputs = List<In...>;
    using Output = void;
    static constexpr bool progress = false;
};
template <class... In>
struct Signature<List<In...>, ProgressEvent*> : Signature<List<In...>> {
    static constexpr bool progress = true;
};
template <class... In, class Out>
requires(outputKind<Out> != Kind::none) struct Signature<List<In...>, Out> : Signature<List<In...>> {
    using Output = Out;
};
template <class... In, class Out>
requires(outputKind<Out> != Kind::none) struct Signature<List<In...>, Out, ProgressEvent*> : Signature<List<In...>> {
    using Output = Out;
    static constexpr bool progress = true;
};
template <class... In, class Next, class... Rest>
struct Signature<List<In...>, Next, Rest...> : Signature<List<In..., Next>, Rest...> {};

template <class Inputs>
struct Params {
    static constexpr const Param* table = nullptr;
    static constexpr uint8_t count = 0;
};
template <class First, class... In>
struct Params<List<First, In...>> {
    static constexpr Param entries[] = {Input<First>::param, Input<In>::param...};
    static constexpr const Param* table = entries;
    static constexpr uint8_t count = sizeof...(In) + 1;
};

template <class R>
struct Returned;  // how a return value is described and kept
template <>
struct Returned<void> {
    static constexpr Param param{Kind::none};
};
template <>
struct Returned<bool> {
    static constexpr Param param{Kind::boolean};
    static void keep(bool value, Result& result) { (result.value = value, result.success = value); }
};
template <Kind kind, class Stored, class T>
struct ReturnedNumber {
    static constexpr Param param{kind};
    static void keep(T value, Result& result) { (result.value = Stored(value), result.success = true); }
};
template <>
struct Returned<int> : ReturnedNumber<Kind::integer, int64_t, int> {};
template <>
struct Returned<uint32_t> : ReturnedNumber<Kind::unsignedInteger, int64_t, uint32_t> {};
template <>
struct Returned<int64_t> : ReturnedNumber<Kind::integer64, int64_t, int64_t> {};
template <>
struct Returned<double> : ReturnedNumber<Kind::number, double, double> {};
template <class C>
struct Returned<Ref<C>> {
    static constexpr Param param{Kind::object, false, &classKey<C>};
    static void keep(Ref<C> object, Result& result) {
        result.success = bool(object);
        result.value = Ref<ClsBase>(std::move(object));
    }
};

template <class Out>
void keepOutput(bool success, Out& output, Result& result) {
    result.success = success;
    if constexpr (DateType<Out>)
        result.value = DateValue{output.toUnixSeconds()};
    else
        result.value = std::move(output);
}

template <auto method, class C, class R, class... A>
struct Call {
    using S = Signature<List<>, A...>;
    using P = Params<typename S::Inputs>;
    // An event function could make JavaScript move the text.
    static_assert(!S::progress || !(std::is_same_v<A, TextView> || ...), "Take a text as XString beside events.");

    static constexpr Param resultParam() {
        if constexpr (std::is_void_v<typename S::Output>)
            return Returned<R>::param;
        else
            return {outputKind<typename S::Output>};
    }
    static void thunk(ClsBase& object, const Arguments& arguments, Result& result, ProgressEvent* progress) {
        run(static_cast<C&>(object), arguments, result, progress, typename S::Inputs(),
            std::make_index_sequence<P::count>());
    }

private:
    template <class... In, size_t... I>
    static void run(C& object, [[maybe_unused]] const Arguments& arguments, Result& result,
                    [[maybe_unused]] ProgressEvent* progress, List<In...>, std::index_sequence<I...>) {
        auto invoke = [&](auto&... output) -> R {
            if constexpr (S::progress)
                return (object.*method)(Input<In>::get(arguments, I)..., output..., progress);
            else
                return (object.*method)(Input<In>::get(arguments, I)..., output...);
        };
        if constexpr (!std::is_void_v<typename S::Output>) {
            std::remove_reference_t<typename S::Output> output;
            bool success = true;
            if constexpr (std::is_void_v<R>)
                invoke(output);
            else
                success = invoke(output);
            keepOutput(success, output, result);
        } else if constexpr (std::is_void_v<R>) {
            invoke();
            result.success = true;
        } else {
            Returned<R>::keep(invoke(), result);
        }
    }
};

template <auto method>
struct Of;
template <class C, class R, class... A, R (C::*method)(A...)>
struct Of<method> : Call<method, C, R, A...> {};
template <class C, class R, class... A, R (C::*method)(A...) const>
struct Of<method> : Call<method, const C, R, A...> {};

// Calls another object in place of the one that was named.
template <auto choose, Thunk thunk>
struct Forward;
template <class C, Ref<C> (C::*choose)(), Thunk thunk>
struct Forward<choose, thunk> {
    static void call(ClsBase& object, const Arguments& arguments, Result& result, ProgressEvent* progress) {
        const Ref<C> chosen = (static_cast<C&>(object).*choose)();
        thunk(*chosen, arguments, result, progress);
    }
};

}  // namespace quarvel::binding

namespace quarvel {

template <auto function>
constexpr Member method(const char* name, int flags = plain) {
    using F = binding::Of<function>;
    return {name,
            &F::thunk,
            nullptr,
            F::P::table,
            F::P::count,
            uint8_t(flags | (F::S::progress ? takesProgress : 0)),
            F::resultParam()};
}

template <auto getter>
constexpr Member property(const char* name) {
    using G = binding::Of<getter>;
    return {name, &G::thunk, nullptr, nullptr, 0, isProperty, G::resultParam()};
}

template <auto getter, auto setter>
constexpr Member property(const char* name) {
    using S = binding::Of<setter>;
    Member member = property<getter>(name);
    member.put = &S::thunk;
    member.params = S::P::table;
    member.paramCount = S::P::count;
    return member;
}

// A token or key that the class has as a plain text, or a text that may hold one, such as a header. (Texts that are
// XBurnAfterUsing are secrets anyway.)
constexpr Member secret(Member property) {
    property.flags |= secretValue;
    return property;
}

// Members that act on another object of the class, which a function of it names at each call.
template <auto choose, auto function>
constexpr Member methodOf(const char* name, int flags = plain) {
    Member member = method<function>(name, flags);
    member.call = &binding::Forward<choose, &binding::Of<function>::thunk>::call;
    return member;
}

template <auto choose, auto getter>
constexpr Member propertyOf(const char* name) {
    Member member = property<getter>(name);
    member.call = &binding::Forward<choose, &binding::Of<getter>::thunk>::call;
    return member;
}

template <auto choose, auto getter, auto setter>
constexpr Member propertyOf(const char* name) {
    Member member = property<getter, setter>(name);
    member.call = &binding::Forward<choose, &binding::Of<getter>::thunk>::call;
    member.put = &binding::Forward<choose, &binding::Of<setter>::thunk>::call;
    return member;
}

// The members of several tables as one: classes that share settings share the table of their members.
template <size_t... counts>
constexpr std::array<Member, (counts + ...)> together(const Member (&... tables)[counts]) {
    std::array<Member, (counts + ...)> all{};
    size_t at = 0;
    auto add = [&](const Member* members, size_t count) {
        for (size_t i = 0; i < count; ++i) all[at++] = members[i];
    };
    (add(tables, counts), ...);
    return all;
}

template <class C, size_t count>
constexpr ClassBinding classBinding(const char* name, const std::array<Member, count>& members, int flags = quiet) {
    return {name,           &classKey<C>,   [] { return Ref<ClsBase>(makeRef<C>()); },
            uint8_t(flags), members.data(), uint16_t(count),
            sizeof(C)};
}

template <class C, size_t count>
constexpr ClassBinding classBinding(const char* name, const Member (&members)[count], int flags = quiet) {
    return {name,     &classKey<C>, [] { return Ref<ClsBase>(makeRef<C>()); }, uint8_t(flags), members, uint16_t(count),
            sizeof(C)};
}

}  // namespace quarvel

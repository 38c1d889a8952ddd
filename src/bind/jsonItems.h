#pragma once

#include "bind/binding.h"
#include "json/api/JsonItems.h"

// The members that JsonObject and JsonArray share.

namespace quarvel {

inline constexpr Member jsonItemMembers[] = {
    property<&ClsJsonItems::get_Size>("Size"),
    // False for what is neither true nor the text "true".
    method<&ClsJsonItems::BoolAt>("BoolAt"),
    // The first is 0.
    method<&ClsJsonItems::DeleteAt>("DeleteAt"),
    // 0 for what is no number. Texts that begin with one count: "42 boxes" is 42.
    method<&ClsJsonItems::IntAt>("IntAt"),
    method<&ClsJsonItems::IsNullAt>("IsNullAt"),
    method<&ClsJsonItems::SetBoolAt>("SetBoolAt"),
    method<&ClsJsonItems::SetIntAt>("SetIntAt"),
    method<&ClsJsonItems::SetNullAt>("SetNullAt"),
    method<&ClsJsonItems::SetStringAt>("SetStringAt"),
    // Numbers come as they are written. Null for objects.
    method<&ClsJsonItems::StringAt>("StringAt"),
    method<&ClsJsonItems::Swap>("Swap"),
};

}  // namespace quarvel

#pragma once

#include "bind/binding.h"
#include "json/api/JsonItems.h"

// The members that JsonObject and JsonArray share.

namespace quarvel {

inline constexpr Member jsonItemMembers[] = {
    property<&ClsJsonItems::get_Size>("Size"),
    method<&ClsJsonItems::BoolAt>("BoolAt"),
    method<&ClsJsonItems::DeleteAt>("DeleteAt"),
    method<&ClsJsonItems::IntAt>("IntAt"),
    method<&ClsJsonItems::IsNullAt>("IsNullAt"),
    method<&ClsJsonItems::SetBoolAt>("SetBoolAt"),
    method<&ClsJsonItems::SetIntAt>("SetIntAt"),
    method<&ClsJsonItems::SetNullAt>("SetNullAt"),
    method<&ClsJsonItems::SetStringAt>("SetStringAt"),
    method<&ClsJsonItems::StringAt>("StringAt"),
    method<&ClsJsonItems::Swap>("Swap"),
};

}  // namespace quarvel

#pragma once

#include "bind/binding.h"
#include "json/api/JsonItems.h"

// The members that JsonObject and JsonArray share.

namespace quarvel {

inline constexpr Member jsonItemMembers[] = {
    // How many members or elements there are here; those inside of them don't count.
    property<&ClsJsonItems::get_Size>("Size"),
    // False for what is neither true nor the text "true". The first is 0.
    method<&ClsJsonItems::BoolAt>("BoolAt"),
    // The first is 0.
    method<&ClsJsonItems::DeleteAt>("DeleteAt"),
    // 0 for what is no number. Texts that begin with one count: "42 boxes" is 42. Beyond `2 ** 53`, as some ids are, a
    // number is rounded here: StringAt gives it as it is.
    method<&ClsJsonItems::IntAt>("IntAt"),
    // Whether there is a null; false when there is nothing.
    method<&ClsJsonItems::IsNullAt>("IsNullAt"),
    // Replaces what is there. False when there is nothing.
    method<&ClsJsonItems::SetBoolAt>("SetBoolAt"),
    // As SetBoolAt.
    method<&ClsJsonItems::SetIntAt>("SetIntAt"),
    // As SetBoolAt.
    method<&ClsJsonItems::SetNullAt>("SetNullAt"),
    // As SetBoolAt.
    method<&ClsJsonItems::SetStringAt>("SetStringAt"),
    // Numbers come as they are written, objects and arrays as JSON. null when there is nothing.
    method<&ClsJsonItems::StringAt>("StringAt"),
    method<&ClsJsonItems::Swap>("Swap"),
};

}  // namespace quarvel

#include "api/DtObj.h"

#include "bind/binding.h"

namespace quarvel {

// A date and a time as single numbers, for QvDateTime.SetFromDtObj. They take any value: nothing is checked.
static constexpr Member members[] = {
    property<&ClsDtObj::get_Day, &ClsDtObj::put_Day>("Day"),
    property<&ClsDtObj::get_Hour, &ClsDtObj::put_Hour>("Hour"),
    property<&ClsDtObj::get_Minute, &ClsDtObj::put_Minute>("Minute"),
    // From 1 on.
    property<&ClsDtObj::get_Month, &ClsDtObj::put_Month>("Month"),
    property<&ClsDtObj::get_Second, &ClsDtObj::put_Second>("Second"),
    // Month, counted from 0 on.
    property<&ClsDtObj::get_StructTmMonth, &ClsDtObj::put_StructTmMonth>("StructTmMonth"),
    // Year, counted from 1900 on.
    property<&ClsDtObj::get_StructTmYear, &ClsDtObj::put_StructTmYear>("StructTmYear"),
    // Whether the numbers are those of UTC, or of the clock here, as at first.
    property<&ClsDtObj::get_Utc, &ClsDtObj::put_Utc>("Utc"),
    property<&ClsDtObj::get_Year, &ClsDtObj::put_Year>("Year"),
    // Takes what Serialize gave.
    method<&ClsDtObj::DeSerialize>("DeSerialize"),
    // As in "2021 9 2 11 15 0 1": the last number is Utc. What is out of range becomes the nearest that there is, also
    // in the object.
    method<&ClsDtObj::Serialize>("Serialize"),
};

extern constinit const ClassBinding dtObjBinding = classBinding<ClsDtObj>("DtObj", members);

}  // namespace quarvel

#include "api/DtObj.h"

#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsDtObj::get_Day, &ClsDtObj::put_Day>("Day"),
    property<&ClsDtObj::get_Hour, &ClsDtObj::put_Hour>("Hour"),
    property<&ClsDtObj::get_Minute, &ClsDtObj::put_Minute>("Minute"),
    property<&ClsDtObj::get_Month, &ClsDtObj::put_Month>("Month"),
    property<&ClsDtObj::get_Second, &ClsDtObj::put_Second>("Second"),
    property<&ClsDtObj::get_StructTmMonth, &ClsDtObj::put_StructTmMonth>("StructTmMonth"),
    property<&ClsDtObj::get_StructTmYear, &ClsDtObj::put_StructTmYear>("StructTmYear"),
    property<&ClsDtObj::get_Utc, &ClsDtObj::put_Utc>("Utc"),
    property<&ClsDtObj::get_Year, &ClsDtObj::put_Year>("Year"),
    method<&ClsDtObj::DeSerialize>("DeSerialize"),
    method<&ClsDtObj::Serialize>("Serialize"),
};

extern constinit const ClassBinding dtObjBinding = classBinding<ClsDtObj>("DtObj", members);

}  // namespace quarvel

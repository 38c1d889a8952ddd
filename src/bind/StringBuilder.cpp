#include "api/StringBuilder.h"

#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsStringBuilder::get_Length>("Length"),
    method<&ClsStringBuilder::Append>("Append"),
    method<&ClsStringBuilder::AppendSb>("AppendSb"),
    method<&ClsStringBuilder::GetAsString>("GetAsString"),
};

extern constinit const ClassBinding stringBuilderBinding =
    classBinding<ClsStringBuilder>("StringBuilder", members, withoutLog);

}  // namespace quarvel

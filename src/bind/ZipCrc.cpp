#include "archive/api/ZipCrc.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    method<&ClsZipCrc::BeginStream>("BeginStream"),
    method<&ClsZipCrc::CalculateCrc>("CalculateCrc"),
    method<&ClsZipCrc::CrcBd>("CrcBd"),
    method<&ClsZipCrc::CrcSb>("CrcSb"),
    method<&ClsZipCrc::CrcString>("CrcString"),
    method<&ClsZipCrc::EndStream>("EndStream"),
    method<&ClsZipCrc::FileCrc>("FileCrc", withAsync | setsSuccessItself),
    method<&ClsZipCrc::MoreData>("MoreData"),
    method<&ClsZipCrc::ToHex>("ToHex"),
};

extern constinit const ClassBinding zipCrcBinding =
    classBinding<ClsZipCrc>("ZipCrc", members, withEvents | withTaskCaller);

}  // namespace quarvel

#include "archive/api/ZipCrc.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "bind/binding.h"

namespace quarvel {

// Checksums (CRC-32), as signed numbers: CalculateCrc and FileCrc. ToHex writes them as others do.
static constexpr Member members[] = {
    // Begins a checksum of data that come piece by piece: MoreData adds one, EndStream gives the sum so far.
    method<&ClsZipCrc::BeginStream>("BeginStream"),
    method<&ClsZipCrc::CalculateCrc>("CalculateCrc"),
    method<&ClsZipCrc::CrcBd>("CrcBd"),
    method<&ClsZipCrc::CrcSb>("CrcSb"),
    method<&ClsZipCrc::CrcString>("CrcString"),
    method<&ClsZipCrc::EndStream>("EndStream"),
    // 0 when the file cannot be read; LastMethodSuccess is false then.
    method<&ClsZipCrc::FileCrc>("FileCrc", withAsync | setsSuccessItself),
    method<&ClsZipCrc::MoreData>("MoreData"),
    // As eight digits: "00FF12AB".
    method<&ClsZipCrc::ToHex>("ToHex"),
};

extern constinit const ClassBinding zipCrcBinding =
    classBinding<ClsZipCrc>("ZipCrc", members, withEvents | withTaskCaller);

}  // namespace quarvel

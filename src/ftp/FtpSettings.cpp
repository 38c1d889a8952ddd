#include "ftp/FtpSettings.h"

namespace quarvel {

void FtpSettings::takeChanges(const FtpSettings& before, const FtpSettings& after) {
    const auto take = [&](auto... fields) {
        const auto each = [&](auto field) {
            if (!(before.*field == after.*field)) this->*field = after.*field;
        };
        (each(fields), ...);
    };
    take(&FtpSettings::passive, &FtpSettings::passiveUseHostAddr, &FtpSettings::useEpsv, &FtpSettings::binary,
         &FtpSettings::restartNext, &FtpSettings::nextDownloadStart, &FtpSettings::allocateSize,
         &FtpSettings::progressMonSize, &FtpSettings::allowMlsd, &FtpSettings::ssl, &FtpSettings::authTls,
         &FtpSettings::authSsl);
    for (StringBuffer FtpSettings::*charset : {&FtpSettings::commandCharset, &FtpSettings::dirListingCharset})
        if (!(before.*charset).equalsSb(after.*charset)) this->*charset = after.*charset;
}

}  // namespace quarvel

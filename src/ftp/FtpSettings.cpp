#include "ftp/FtpSettings.h"

namespace quarvel {

template <class... Fields>
static void take(FtpSettings& own, const FtpSettings& before, const FtpSettings& after, Fields... fields) {
    const auto each = [&](auto field) {
        if (!(before.*field == after.*field)) own.*field = after.*field;
    };
    (each(fields), ...);
}

void FtpSettings::takeChanges(const FtpSettings& before, const FtpSettings& after) {
    take(*this, before, after, &FtpSettings::passive, &FtpSettings::passiveUseHostAddr, &FtpSettings::useEpsv,
         &FtpSettings::binary, &FtpSettings::allowMlsd, &FtpSettings::ssl, &FtpSettings::authTls,
         &FtpSettings::authSsl);
    for (StringBuffer FtpSettings::*charset : {&FtpSettings::commandCharset, &FtpSettings::dirListingCharset})
        if (!(before.*charset).equalsSb(after.*charset)) this->*charset = after.*charset;
}

void FtpSettings::takeUsed(const FtpSettings& before, const FtpSettings& after) {
    take(*this, before, after, &FtpSettings::restartNext, &FtpSettings::nextDownloadStart, &FtpSettings::allocateSize,
         &FtpSettings::progressMonSize);
}

}  // namespace quarvel

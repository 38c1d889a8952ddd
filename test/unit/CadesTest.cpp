#include "pki/cms/Cades.h"

#include <gtest/gtest.h>

#include "core/Guarded.h"

namespace quarvel {

TEST(Cades, optionsAreJsonOfWhichOnlyTrueCounts) {
    _clsCades cades;
    XString text;
    cades.put_CmsOptions(R"( {"DigestData":true,"ConstructedOctets":"true","OmitAlgorithmIdNull":1} )");
    cades.get_CmsOptions(text);
    EXPECT_NE(text.view().find("\n"), std::string_view::npos) << text.view();
    EXPECT_TRUE(cades.getDigestData());
    EXPECT_FALSE(cades.getConstructedOctets());
    LogNull log;
    EXPECT_TRUE(cades.getIncludeAlgIdNull(log));
    log.setOptions("omitalgorithmidnull");
    EXPECT_FALSE(cades.getIncludeAlgIdNull(log));

    cades.put_CmsOptions("  ");
    cades.get_CmsOptions(text);
    EXPECT_TRUE(text.isEmpty());
    EXPECT_FALSE(cades.getDigestData());
}

TEST(Cades, isCopiedWhole) {
    Guarded<_clsCades> settings;
    settings.change([](_clsCades& cades) { cades.crls.emplace_back().appendStr("a list"); });
    _clsCades copy = settings.snapshot();
    ASSERT_EQ(copy.crls.size(), 1u);
    EXPECT_EQ(copy.crls[0].text(), "a list");
    copy = settings.snapshot();
}

}  // namespace quarvel

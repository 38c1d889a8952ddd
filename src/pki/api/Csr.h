#pragma once

#include "core/ClsBase.h"

namespace quarvel {

class ClsPrivateKey;

// A certificate request: what an authority is sent to get a certificate.
class ClsCsr final : public ClsBase {
public:
    static Ref<ClsCsr> createNewCls() { return makeRef<ClsCsr>(); }

    // "CN=www.example.org, O=Example, C=DE"
    void get_SubjectDN(XString& out) const;
    void put_SubjectDN(const XString& name);

    // The request that is made stays in the object, as one that is loaded does.
    bool CreateCsrPem(ClsPrivateKey& key, XString& out);
    bool LoadCsrPem(const XString& text);
    bool VerifyCsr();  // whether it is signed by its own key

private:
    XString m_subject;
    DataBuffer m_der;
};

}  // namespace quarvel

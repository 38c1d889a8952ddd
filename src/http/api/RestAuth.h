#pragma once

#include "core/SecureData.h"
#include "http/api/AuthAws.h"
#include "http/api/AuthAzure.h"
#include "http/api/AuthAzureAD.h"
#include "http/api/AuthGoogle.h"
#include "http/api/OAuth1.h"
#include "http/api/OAuth2.h"
#include "http/api/Rest.h"
#include "http/auth/RestSigning.h"

namespace quarvel {

// Who signs the requests of a Rest object. What they hold is read at each request.
struct ClsRest::Auth {
    Ref<ClsAuthAws> aws;
    Ref<ClsAuthAzureStorage> azureStorage;
    Ref<ClsAuthAzureSAS> azureSas;
    Ref<ClsAuthGoogle> google;
    Ref<ClsAuthAzureAD> azureAd;
    Ref<ClsOAuth2> oauth2;
    Ref<ClsOAuth1> oauth1;
    bool oauth1InQuery = false;

    void setBasic(TextView login, TextView password, LogBase& log);
    // For requests to this host.
    void fill(TextView host, RestSigning& signing, LogBase& log);

private:
    DataBuffer m_key;
    qvSecureString m_login, m_password;
};

}  // namespace quarvel

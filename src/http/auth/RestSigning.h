#pragma once

#include <functional>
#include <optional>

#include "http/auth/AwsCredentials.h"
#include "http/auth/AzureCredentials.h"
#include "http/engine/OAuth1Params.h"
#include "http/rest/RestSigner.h"

namespace quarvel {

// All that may sign the requests of a REST client. Whatever is set takes part, in the order of the fields here; one
// that writes an Authorization field replaces what an earlier one wrote.
class RestSigning final : public RestSigner {
public:
    RestSigning() {
        for (StringBuffer* secret : {&basicLogin, &basicPassword, &googleToken, &oauth2Token, &azureAdToken})
            secret->setSecure(true);
    }

    // Calls back with the parameters, which nobody else changes meanwhile.
    using UseOAuth1 = std::function<bool(const std::function<bool(OAuth1Params&)>&)>;
    UseOAuth1 oauth1;
    bool oauth1InQuery = false;
    StringBuffer basicLogin, basicPassword;  // only where no other but a shared access signature is set
    std::optional<AzureSasSettings> azureSas;
    std::optional<AwsCredentials> aws;
    // An empty token fails the request.
    bool hasGoogle = false, hasOAuth2 = false, hasAzureAd = false;
    StringBuffer googleToken, oauth2Token, oauth2TokenType, azureAdToken;
    std::optional<AzureStorageCredentials> azureStorage;

    bool isEmpty() const;
    RestService service() const override;
    bool signParams(RestHead& head, LogBase& log) override;
    bool signHeader(RestHead& head, LogBase& log) override;

private:
    bool addOAuth1(RestHead& head, LogBase& log);
    void addBasic(RestHead& head, LogBase& log) const;
    bool addAws(RestHead& head, LogBase& log) const;
    bool addTokens(RestHead& head, LogBase& log) const;
};

// Signs a request to Azure Storage by its shared key.
bool addAuthAzureStorage(const AzureStorageCredentials& credentials, RestHead& head, LogBase& log);
// What is signed of its path and query
void azureCanonicalResource(const AzureStorageCredentials& credentials, TextView target, StringBuffer& out);

}  // namespace quarvel

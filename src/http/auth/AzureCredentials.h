#pragma once

#include <vector>

#include "core/StringBuffer.h"

namespace quarvel {

class LogBase;

// What requests to Azure Storage are signed with: a plain value, which the class AuthAzureStorage keeps.
struct AzureStorageCredentials {
    AzureStorageCredentials() { accessKey.setSecure(true); }

    StringBuffer scheme;     // "SharedKey" or "SharedKeyLite"
    StringBuffer service;    // "Blob", "Queue" or "File"; anything else is a table
    StringBuffer accessKey;  // base64
    StringBuffer account;
    StringBuffer xMsVersion{"2014-02-14"};  // empty: no such header
};

// What a shared access signature is made of.
struct AzureSasSettings {
    AzureSasSettings() { accessKey.setSecure(true); }

    struct Param {
        StringBuffer name;
        StringBuffer tokenName;  // in the token
        bool inToken = false;    // else it is signed alone
        StringBuffer value;
    };
    StringBuffer accessKey;     // base64, or for a service bus the text itself
    StringBuffer stringToSign;  // names of parameters, with commas between; each comma at the end is a line feed
    std::vector<Param> params;

    Param& param(TextView name);  // makes one where there is none
};
// Replaces the output.
bool generateSasToken(const AzureSasSettings& settings, StringBuffer& token, LogBase& log);

}  // namespace quarvel

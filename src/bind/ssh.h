#pragma once

#include "api/SecureString.h"
#include "bind/connection.h"
#include "json/api/JsonObject.h"
#include "ssh/api/SshClientBase.h"
#include "ssh/api/SshKey.h"

// The members that the classes share which log in at SSH servers.

namespace quarvel {

// All of them
inline constexpr Member sshLoginMembers[] = {
    preferIpv6,
    tcpNoDelay,
    connectTimeoutMs,
    property<&_clsSshClient::get_HostKeyFingerprint>("HostKeyFingerprint"),
    property<&_clsSshClient::get_IdleTimeoutMs, &_clsSshClient::put_IdleTimeoutMs>("IdleTimeoutMs"),
    method<&_clsSshClient::AuthenticatePk>("AuthenticatePk", withAsync),
    method<&_clsSshClient::AuthenticatePw>("AuthenticatePw", withAsync),
    method<&_clsSshClient::AuthenticatePwPk>("AuthenticatePwPk", withAsync),
    method<&_clsSshClient::AuthenticateSecPw>("AuthenticateSecPw", withAsync),
    method<&_clsSshClient::AuthenticateSecPwPk>("AuthenticateSecPwPk", withAsync),
    method<&_clsSshClient::ContinueKeyboardAuth>("ContinueKeyboardAuth", withAsync),
    method<&_clsSshClient::StartKeyboardAuth>("StartKeyboardAuth", withAsync),
};

// Ssh and SFtp
inline constexpr Member sshClientMembers[] = {
    clientIpAddress,
    abortCurrent,
    property<&_clsSshClient::get_AuthFailReason>("AuthFailReason"),
    property<&_clsSshClient::get_ClientIdentifier, &_clsSshClient::put_ClientIdentifier>("ClientIdentifier"),
    property<&_clsSshClient::get_DisconnectCode>("DisconnectCode"),
    property<&_clsSshClient::get_DisconnectReason>("DisconnectReason"),
    property<&_clsSshClient::get_EnableCompression, &_clsSshClient::put_EnableCompression>("EnableCompression"),
    property<&_clsSshClient::get_ForceCipher, &_clsSshClient::put_ForceCipher>("ForceCipher"),
    heartbeatMs,
    property<&_clsSshClient::get_HostKeyAlg, &_clsSshClient::put_HostKeyAlg>("HostKeyAlg"),
    property<&_clsSshClient::get_IsConnected>("IsConnected"),
    property<&_clsSshClient::get_KeepSessionLog, &_clsSshClient::put_KeepSessionLog>("KeepSessionLog"),
    property<&_clsSshClient::get_PasswordChangeRequested>("PasswordChangeRequested"),
    property<&_clsSshClient::get_ServerIdentifier>("ServerIdentifier"),
    property<&_clsSshClient::get_SessionLog>("SessionLog"),
    uncommonOptions,
    property<&_clsSshClient::get_UserAuthBanner, &_clsSshClient::put_UserAuthBanner>("UserAuthBanner"),
    method<&_clsSshClient::Disconnect>("Disconnect"),
    method<&_clsSshClient::LastJsonData>("LastJsonData"),
    method<&_clsSshClient::SendIgnore>("SendIgnore", withAsync),
};

}  // namespace quarvel

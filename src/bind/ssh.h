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
    // Tells one server from another: compare it before you log in, or a stranger in between gets the password. Take
    // what it should be from a first connect on a way that you trust, or by SshKey.GenFingerprint from the server's own
    // /etc/ssh/ssh_host_….pub; ssh-keygen may show another one of the same key.
    property<&_clsSshClient::get_HostKeyFingerprint>("HostKeyFingerprint"),
    // How long to wait for a silent server. 30,000 at first.
    property<&_clsSshClient::get_IdleTimeoutMs, &_clsSshClient::put_IdleTimeoutMs>("IdleTimeoutMs"),
    // Logs in with a private key, whose public half stands in the server's authorized_keys.
    method<&_clsSshClient::AuthenticatePk>("AuthenticatePk", withAsync),
    // The password "|old|new|" also changes it, for servers that want that. Ssh and SFtp tell by AuthFailReason why it
    // has failed.
    method<&_clsSshClient::AuthenticatePw>("AuthenticatePw", withAsync),
    // For servers that want both.
    method<&_clsSshClient::AuthenticatePwPk>("AuthenticatePwPk", withAsync),
    // As AuthenticatePw, without a copy of the password in JavaScript.
    method<&_clsSshClient::AuthenticateSecPw>("AuthenticateSecPw", withAsync),
    // As AuthenticatePwPk, without a copy of the password in JavaScript.
    method<&_clsSshClient::AuthenticateSecPwPk>("AuthenticateSecPwPk", withAsync),
    // The answer to one question, or XML with one for each. What comes back has the next questions, "success" or
    // "error".
    method<&_clsSshClient::ContinueKeyboardAuth>("ContinueKeyboardAuth", withAsync),
    // For servers that ask questions, such as for a code from a telephone. The XML has them as "prompt1", "prompt2" …;
    // ContinueKeyboardAuth answers.
    method<&_clsSshClient::StartKeyboardAuth>("StartKeyboardAuth", withAsync),
};

// Ssh and SFtp
inline constexpr Member sshClientMembers[] = {
    clientIpAddress,
    abortCurrent,
    // Why the last login failed. 1: not connected, or the server fell silent. 2: no usable private key. 3: the server
    // takes no such login. 5: wrong name, password or key. 6: logged in already. 7: the server wants a new password
    // first. 0: it did not fail.
    property<&_clsSshClient::get_AuthFailReason>("AuthFailReason"),
    // What the server is told of this program. It must begin with "SSH-2.0-", or servers end the connection.
    property<&_clsSshClient::get_ClientIdentifier, &_clsSshClient::put_ClientIdentifier>("ClientIdentifier"),
    // Why the server ended the connection, as a number of RFC 4253: 2 for an error of protocol, 11 when its program
    // wanted it so. 0: it gave no reason.
    property<&_clsSshClient::get_DisconnectCode>("DisconnectCode"),
    property<&_clsSshClient::get_DisconnectReason>("DisconnectReason"),
    // Offers compression, which pays on slow networks. False at first; it becomes true where a server takes nothing
    // else.
    property<&_clsSshClient::get_EnableCompression, &_clsSshClient::put_EnableCompression>("EnableCompression"),
    // The only cipher to offer, such as "aes256-ctr" or "chacha20-poly1305@openssh.com". Empty: all.
    property<&_clsSshClient::get_ForceCipher, &_clsSshClient::put_ForceCipher>("ForceCipher"),
    heartbeatMs,
    // "RSA", as at first, or "DSS": which kind of host key to prefer from servers that have both.
    property<&_clsSshClient::get_HostKeyAlg, &_clsSshClient::put_HostKeyAlg>("HostKeyAlg"),
    // Asks the network, too: a server that has hung up is noticed.
    property<&_clsSshClient::get_IsConnected>("IsConnected"),
    // Writes the names of all messages into SessionLog. Passwords are not in it.
    property<&_clsSshClient::get_KeepSessionLog, &_clsSshClient::put_KeepSessionLog>("KeepSessionLog"),
    // The last login failed because the server wants a new password first.
    property<&_clsSshClient::get_PasswordChangeRequested>("PasswordChangeRequested"),
    // What the server calls itself, such as "SSH-2.0-OpenSSH_9.2". Empty before Connect.
    property<&_clsSshClient::get_ServerIdentifier>("ServerIdentifier"),
    property<&_clsSshClient::get_SessionLog>("SessionLog"),
    uncommonOptions,
    // What the server says to everybody who logs in.
    property<&_clsSshClient::get_UserAuthBanner, &_clsSshClient::put_UserAuthBanner>("UserAuthBanner"),
    // At once: tasks that are connecting, or wait for the server, end as well.
    method<&_clsSshClient::Disconnect>("Disconnect"),
    // What the last method learned, for programs: after Connect the chosen algorithms, after a login how it went.
    method<&_clsSshClient::LastJsonData>("LastJsonData"),
    // Sends a message that means nothing: it keeps a quiet connection alive, and tells whether there still is one.
    method<&_clsSshClient::SendIgnore>("SendIgnore", withAsync),
};

}  // namespace quarvel

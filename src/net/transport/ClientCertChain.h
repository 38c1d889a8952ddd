#pragma once

#include "pki/x509/SharedCertChain.h"
#include "pki/x509/SystemCerts.h"

namespace quarvel {

// What a TLS client presents: its certificate, with its key, and the authorities above it. What was read joins the
// store. The root is among them unless the options say "TlsNoClientRootCert".
Ref<const SharedCertChain> buildSslClientCertChain(Ref<Certificate> certificate, SystemCerts& store, LogBase& log);
// From a PEM text, or the path of a file
Ref<const SharedCertChain> buildSslClientCertChainPem(TextView textOrPath, TextView password, SystemCerts& store,
                                                      LogBase& log);
// From a PKCS#12 file
Ref<const SharedCertChain> buildSslClientCertChainPfx(const XString& path, TextView password, SystemCerts& store,
                                                      LogBase& log);

}  // namespace quarvel

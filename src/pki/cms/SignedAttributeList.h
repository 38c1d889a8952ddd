#pragma once

namespace quarvel {

class DataBuffer;
class LogBase;
class StringBuffer;

// Appends JSON that lists the signed attributes of one signer of a signature in DER: their identifiers, with a name
// where one is known. A signer without any gives {}.
bool getSignedAttributes(int signerIndex, const DataBuffer& signature, StringBuffer& out, LogBase& log);

}  // namespace quarvel

#pragma once

#include <atomic>

#include "core/ClsBase.h"
#include "crypto/pk/KeyHolder.h"

namespace quarvel {

// Holds a key, a hash and a signature: load or make a key, set the hash, then sign or verify.
class ClsDsa final : public ClsBase {
public:
    int get_GroupSize() const { return m_groupBits; }
    void put_GroupSize(int bits) { m_groupBits = bits; }
    void get_Hash(DataBuffer& out) const;
    void put_Hash(const DataBuffer& hash);
    void get_Signature(DataBuffer& out) const;
    void put_Signature(const DataBuffer& signature);
    // Empty without a DSA key
    void get_HexP(XString& out) const { getHex(&dsa_key::p, out); }
    void get_HexQ(XString& out) const { getHex(&dsa_key::q, out); }
    void get_HexG(XString& out) const { getHex(&dsa_key::g, out); }
    void get_HexY(XString& out) const { getHex(&dsa_key::y, out); }
    void get_HexX(XString& out) const { getHex(&dsa_key::x, out); }

    // Making keys. The old key goes, whatever happens.
    bool GenKey(int modulusBits);
    bool GenKeyFromParamsDer(const DataBuffer& der);
    bool GenKeyFromParamsDerFile(const XString& path);
    bool GenKeyFromParamsPem(const XString& pem);
    bool GenKeyFromParamsPemFile(const XString& path);
    bool SetKeyExplicit(int groupBytes, const XString& p, const XString& q, const XString& g, const XString& x);
    bool SetPubKeyExplicit(int groupBytes, const XString& p, const XString& q, const XString& g, const XString& y);

    bool FromDer(const DataBuffer& der);
    bool FromDerFile(const XString& path);
    bool FromPublicDer(const DataBuffer& der);
    bool FromPublicDerFile(const XString& path);
    // The first public key of the text, or else its first private one.
    bool FromPem(const XString& pem);
    bool FromPublicPem(const XString& pem);
    bool FromEncryptedPem(const XString& pem, const XBurnAfterUsing& password);
    bool FromXml(const XString& xml);

    bool ToDer(DataBuffer& out);
    bool ToDerFile(const XString& path);
    bool ToPem(XString& out);
    bool ToEncryptedPem(const XBurnAfterUsing& password, XString& out);
    bool ToPublicDer(DataBuffer& out);
    bool ToPublicDerFile(const XString& path);
    bool ToPublicPem(XString& out);
    bool ToXml(bool publicOnly, XString& out);

    bool SignHash();
    bool Verify();
    bool VerifyKey();

    bool GetEncodedHash(const XString& encoding, XString& out);
    bool GetEncodedSignature(const XString& encoding, XString& out);
    // Text that does not decode leaves nothing.
    bool SetEncodedHash(const XString& encoding, const XString& hash);
    bool SetEncodedSignature(const XString& encoding, const XString& signature);
    bool SetEncodedSignatureRS(const XString& encoding, const XString& r, const XString& s);

    // Text files, for keys in PEM and XML
    bool LoadText(const XString& path, XString& out);
    bool SaveText(const XString& text, const XString& path);

private:
    void getHex(MpInt dsa_key::*number, XString& out) const;
    dsa_key* heldKey(LogBase& log);
    dsa_key& newKey();
    bool makeFromParams(const DataBuffer& der, LogBase& log);
    bool makeFromPemParams(TextView pem, LogBase& log);
    static bool setDecoded(const XString& encoding, const XString& text, DataBuffer& out, LogBase& log);

    _qvPublicKey m_key;
    DataBuffer m_hash;
    DataBuffer m_signature;
    std::atomic<int> m_groupBits{160};
};

}  // namespace quarvel

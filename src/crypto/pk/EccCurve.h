#pragma once

#include <cstdint>
#include <functional>
#include <span>

#include "core/TextView.h"

namespace quarvel {

class LogBase;
class StringBuffer;
struct EccCurveFacts;

// One of thirteen named curves over prime fields, or none.
class _qvEccCurve {
public:
    // Takes the usual names in any letter case, and those of SSH; other text is read as an object identifier.
    // No curve is left when these fail.
    bool loadCurveByName(TextView name, LogBase& log);
    bool loadCurveByOid(TextView oid, LogBase& log);
    // By 0x04, x, y of the generator: for the four curves whose parameters are written out.
    bool loadCurveByGenerator(std::span<const uint8_t> point, LogBase& log);
    // The first one that suits.
    bool findCurve(const std::function<bool(const EccCurveFacts&)>& suits);
    void clear() { m_facts = nullptr; }

    int size() const;  // of the field, in bytes; 0 for no curve
    TextView name() const;
    TextView oid() const;
    bool isSecp256k1() const;
    bool isWrittenOut() const;
    bool operator==(const _qvEccCurve&) const = default;

    TextView getJwkCurveName() const;
    // "nistp256" also for curves that have no name in SSH.
    TextView getSshCurveName() const;
    // The key type of SSH and PuTTY. Appends.
    bool getPpkType(StringBuffer& out, LogBase& log) const;

    const EccCurveFacts* facts() const { return m_facts; }

private:
    const EccCurveFacts* m_facts = nullptr;
};

}  // namespace quarvel

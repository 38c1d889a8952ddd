#include "crypto/pk/KeyRecords.h"

namespace quarvel {

MpInt::MpInt() { (void)!mp_init(&m_value); }
MpInt::~MpInt() { mp_clear(&m_value); }
MpInt::MpInt(const MpInt& other) { (void)!mp_init_copy(&m_value, &other.m_value); }
MpInt& MpInt::operator=(const MpInt& other) { return ((void)!mp_copy(&other.m_value, &m_value), *this); }

}  // namespace quarvel

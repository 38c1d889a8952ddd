#include "platform/Cpu.h"

#ifdef __x86_64__
#include <cpuid.h>
#endif

namespace quarvel::platform {

namespace {

Cpu detect() {
    Cpu cpu;
#ifdef __x86_64__
    __builtin_cpu_init();
    unsigned a, b = 0, c = 0, d;
    __get_cpuid_count(7, 0, &a, &b, &c, &d);
    const bool sse41 = __builtin_cpu_supports("sse4.1");
    cpu.ssse3 = __builtin_cpu_supports("ssse3");
    cpu.aes = sse41 && __builtin_cpu_supports("aes") && __builtin_cpu_supports("pclmul");
    cpu.sha = sse41 && (b & bit_SHA);
    cpu.avx2 = __builtin_cpu_supports("avx2");
    cpu.bmi2 = __builtin_cpu_supports("bmi2");
    cpu.adx = cpu.bmi2 && (b & bit_ADX);
    cpu.fastBitGather = cpu.bmi2 && !__builtin_cpu_is("amdfam17h") && !__builtin_cpu_is("amdfam15h");
    cpu.avx512 = __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512bw") &&
                 __builtin_cpu_supports("avx512dq") && __builtin_cpu_supports("avx512vl");
    cpu.avx512Bytes = cpu.avx512 && __builtin_cpu_supports("avx512vbmi") && __builtin_cpu_supports("avx512vbmi2");
    cpu.avx512Ifma = cpu.avx512 && __builtin_cpu_supports("avx512ifma");
    cpu.vaes = cpu.avx512 && cpu.aes && (c & bit_VAES) && (c & bit_VPCLMULQDQ);
#endif
    return cpu;
}

}  // namespace

const Cpu& cpu() {
    static const Cpu cpu = detect();
    return cpu;
}

}  // namespace quarvel::platform

#pragma once

#include <memory>

#include "io/IoParams.h"

namespace quarvel {

class _qvDataSource;
class _qvOutput;

// PPMd variant I, revision 1, as zip compression method 98 has it. The three parameters of the model belong to the
// data: they must be the same in both directions.
class PpmdI1Platform {
public:
    virtual ~PpmdI1Platform() = default;

    // Damaged data go unnoticed here: the check value of the archive's entry tells.
    bool decompress(unsigned restoration, unsigned order, unsigned memoryMb, _qvDataSource& in, _qvOutput& out,
                    const _qvIoParams& io, LogBase& log);
    bool compress(unsigned restoration, unsigned order, unsigned memoryMb, _qvDataSource& in, _qvOutput& out,
                  const _qvIoParams& io, LogBase& log);
};

}  // namespace quarvel

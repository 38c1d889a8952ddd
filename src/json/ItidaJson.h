#pragma once

namespace quarvel {

class DataBuffer;
class LogBase;

// The text of a JSON document over which Egyptian e-invoices are signed: quoted names in capitals and quoted values,
// one after the other, with nothing between them. Of a list of "documents" it is the first one's. The output is
// replaced.
bool canonicalizeItida(const DataBuffer& json, DataBuffer& out, LogBase& log);

}  // namespace quarvel

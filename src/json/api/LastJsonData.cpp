#include "core/ClsBase.h"
#include "json/api/JsonObject.h"

namespace quarvel {

Ref<ClsJsonObject> LogBase::getLastJsonDataClone() const {
    auto document = makeRef<ClsJsonObject>();
    LogNull none;
    for (const JsonNote& note : jsonNotes()) switch (note.kind) {
            case JsonNote::Kind::text:
                document->updateString(note.path, note.text, none);
                break;
            case JsonNote::Kind::integer:
                document->updateNumber(note.path, std::to_string(note.number), none);
                break;
            case JsonNote::Kind::boolean:
                document->updateBool(note.path, note.number, none);
                break;
            case JsonNote::Kind::indexI:
                document->put_I(int(note.number));
                break;
            case JsonNote::Kind::indexJ:
                document->put_J(int(note.number));
                break;
            case JsonNote::Kind::indexK:
                document->put_K(int(note.number));
                break;
        }
    document->put_I(0);
    document->put_J(0);
    document->put_K(0);
    return document;
}

Ref<ClsJsonObject> ClsBase::LastJsonData() {
    CritSecExitor lock(*this);
    return m_log.getLastJsonDataClone();
}

}  // namespace quarvel

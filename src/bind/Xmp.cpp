#include "xml/xmp/api/Xmp.h"

#include "bind/binding.h"

namespace quarvel {

// The XMP metadata of JPEG and TIFF pictures: LoadAppFile, GetEmbedded(0), then GetSimpleStr and AddSimpleStr with that
// document, and SaveAppFile. Where there are none, NewXmp makes a document, and Append adds it. Names have their
// prefix: "dc:title".
static constexpr Member members[] = {
    // How many documents the picture has, also those that were removed since it was loaded.
    property<&ClsXmp::get_NumEmbedded>("NumEmbedded"),
    // How AddStructProp writes new structures: true, as at first, in an rdf:Description of their own.
    property<&ClsXmp::get_StructInnerDescrip, &ClsXmp::put_StructInnerDescrip>("StructInnerDescrip"),
    // Has no effect.
    property<&ClsBase::get_UncommonOptions, &ClsBase::put_UncommonOptions>("UncommonOptions"),
    // Replaces the property of that name. The arrayType is "bag" (in no order), "seq" (in this order) or "alt" (one of
    // them is meant, such as a language).
    method<&ClsXmp::AddArray>("AddArray"),
    // The namespace of a prefix, for names that this class does not know. It knows dc, xmp, exif, tiff, photoshop,
    // Iptc4xmpCore and other usual ones.
    method<&ClsXmp::AddNsMapping>("AddNsMapping"),
    // As AddSimpleStr.
    method<&ClsXmp::AddSimpleInt>("AddSimpleInt"),
    // Sets the property; but when it is an array, adds to it.
    method<&ClsXmp::AddSimpleStr>("AddSimpleStr"),
    // Sets one value of a structure, and makes that when there is none.
    method<&ClsXmp::AddStructProp>("AddStructProp"),
    // The picture gets this document when it is saved, as it is then.
    method<&ClsXmp::Append>("Append"),
    // Gives null when there is none.
    method<&ClsXmp::GetArray>("GetArray"),
    // The first is 0. What you change in it is saved with the picture. Gives null when there is none.
    method<&ClsXmp::GetEmbedded>("GetEmbedded"),
    // The element of any property, or null.
    method<&ClsXmp::GetProperty>("GetProperty"),
    // -1, too, when there is none: LastMethodSuccess tells.
    method<&ClsXmp::GetSimpleInt>("GetSimpleInt", setsSuccessItself),
    // Gives null when there is none.
    method<&ClsXmp::GetSimpleStr>("GetSimpleStr"),
    // Gives null when there is no such structure.
    method<&ClsXmp::GetStructPropNames>("GetStructPropNames"),
    // Gives null when there is none.
    method<&ClsXmp::GetStructValue>("GetStructValue"),
    method<&ClsXmp::LoadAppFile>("LoadAppFile"),
    // The fileType is "jpg" or "tif".
    method<&ClsXmp::LoadFromBuffer>("LoadFromBuffer"),
    // An empty document; Append adds it to the picture.
    method<&ClsXmp::NewXmp>("NewXmp"),
    // They go when the picture is saved.
    method<&ClsXmp::RemoveAllEmbedded>("RemoveAllEmbedded"),
    // True, too, when there was none.
    method<&ClsXmp::RemoveArray>("RemoveArray"),
    // It goes when the picture is saved; the others keep their indexes. The first is 0.
    method<&ClsXmp::RemoveEmbedded>("RemoveEmbedded"),
    method<&ClsXmp::RemoveNsMapping>("RemoveNsMapping"),
    // True, too, when there was none.
    method<&ClsXmp::RemoveSimple>("RemoveSimple"),
    // True, too, when there was none.
    method<&ClsXmp::RemoveStruct>("RemoveStruct"),
    // True, too, when there was no such value.
    method<&ClsXmp::RemoveStructProp>("RemoveStructProp"),
    // Writes the picture that was loaded with its documents as they are now.
    method<&ClsXmp::SaveAppFile>("SaveAppFile"),
    // As SaveAppFile. What was written until then, when it failed: ask LastMethodSuccess.
    method<&ClsXmp::SaveToBuffer>("SaveToBuffer"),
};

extern constinit const ClassBinding xmpBinding = classBinding<ClsXmp>("Xmp", members);

}  // namespace quarvel

#include "xml/xmp/api/Xmp.h"

#include "bind/base.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsXmp::get_NumEmbedded>("NumEmbedded"),
    property<&ClsXmp::get_StructInnerDescrip, &ClsXmp::put_StructInnerDescrip>("StructInnerDescrip"),
    uncommonOptions,
    method<&ClsXmp::AddArray>("AddArray"),
    method<&ClsXmp::AddNsMapping>("AddNsMapping"),
    method<&ClsXmp::AddSimpleInt>("AddSimpleInt"),
    method<&ClsXmp::AddSimpleStr>("AddSimpleStr"),
    method<&ClsXmp::AddStructProp>("AddStructProp"),
    method<&ClsXmp::Append>("Append"),
    method<&ClsXmp::GetArray>("GetArray"),
    method<&ClsXmp::GetEmbedded>("GetEmbedded"),
    method<&ClsXmp::GetProperty>("GetProperty"),
    method<&ClsXmp::GetSimpleInt>("GetSimpleInt", setsSuccessItself),
    method<&ClsXmp::GetSimpleStr>("GetSimpleStr"),
    method<&ClsXmp::GetStructPropNames>("GetStructPropNames"),
    method<&ClsXmp::GetStructValue>("GetStructValue"),
    method<&ClsXmp::LoadAppFile>("LoadAppFile"),
    method<&ClsXmp::LoadFromBuffer>("LoadFromBuffer"),
    method<&ClsXmp::NewXmp>("NewXmp"),
    method<&ClsXmp::RemoveAllEmbedded>("RemoveAllEmbedded"),
    method<&ClsXmp::RemoveArray>("RemoveArray"),
    method<&ClsXmp::RemoveEmbedded>("RemoveEmbedded"),
    method<&ClsXmp::RemoveNsMapping>("RemoveNsMapping"),
    method<&ClsXmp::RemoveSimple>("RemoveSimple"),
    method<&ClsXmp::RemoveStruct>("RemoveStruct"),
    method<&ClsXmp::RemoveStructProp>("RemoveStructProp"),
    method<&ClsXmp::SaveAppFile>("SaveAppFile"),
    method<&ClsXmp::SaveToBuffer>("SaveToBuffer"),
};

extern constinit const ClassBinding xmpBinding = classBinding<ClsXmp>("Xmp", members);

}  // namespace quarvel

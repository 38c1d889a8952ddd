#include "http/api/HttpRequest.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsHttpRequest::get_Boundary, &ClsHttpRequest::put_Boundary>("Boundary"),
    property<&ClsHttpRequest::get_Charset, &ClsHttpRequest::put_Charset>("Charset"),
    property<&ClsHttpRequest::get_ContentType, &ClsHttpRequest::put_ContentType>("ContentType"),
    property<&ClsHttpRequest::get_EntireHeader, &ClsHttpRequest::put_EntireHeader>("EntireHeader"),
    property<&ClsHttpRequest::get_HttpVerb, &ClsHttpRequest::put_HttpVerb>("HttpVerb"),
    property<&ClsHttpRequest::get_HttpVersion, &ClsHttpRequest::put_HttpVersion>("HttpVersion"),
    property<&ClsHttpRequest::get_NumHeaderFields>("NumHeaderFields"),
    property<&ClsHttpRequest::get_NumParams>("NumParams"),
    property<&ClsHttpRequest::get_Path, &ClsHttpRequest::put_Path>("Path"),
    property<&ClsHttpRequest::get_SendCharset, &ClsHttpRequest::put_SendCharset>("SendCharset"),
    method<&ClsHttpRequest::AddBdForUpload>("AddBdForUpload"),
    method<&ClsHttpRequest::AddBytesForUpload>("AddBytesForUpload"),
    method<&ClsHttpRequest::AddBytesForUpload2>("AddBytesForUpload2"),
    method<&ClsHttpRequest::AddFileForUpload>("AddFileForUpload"),
    method<&ClsHttpRequest::AddFileForUpload2>("AddFileForUpload2"),
    method<&ClsHttpRequest::AddHeader>("AddHeader"),
    method<&ClsHttpRequest::AddMwsSignature>("AddMwsSignature"),
    method<&ClsHttpRequest::AddParam>("AddParam"),
    method<&ClsHttpRequest::AddStringForUpload>("AddStringForUpload"),
    method<&ClsHttpRequest::AddStringForUpload2>("AddStringForUpload2"),
    method<&ClsHttpRequest::AddSubHeader>("AddSubHeader"),
    method<&ClsHttpRequest::GenerateRequestFile>("GenerateRequestFile"),
    method<&ClsHttpRequest::GenerateRequestText>("GenerateRequestText"),
    method<&ClsHttpRequest::GetHeaderField>("GetHeaderField"),
    method<&ClsHttpRequest::GetHeaderName>("GetHeaderName"),
    method<&ClsHttpRequest::GetHeaderValue>("GetHeaderValue"),
    method<&ClsHttpRequest::GetParam>("GetParam"),
    method<&ClsHttpRequest::GetParamName>("GetParamName"),
    method<&ClsHttpRequest::GetParamValue>("GetParamValue"),
    method<&ClsHttpRequest::GetUrlEncodedParams>("GetUrlEncodedParams"),
    method<&ClsHttpRequest::LoadBodyFromBd>("LoadBodyFromBd"),
    method<&ClsHttpRequest::LoadBodyFromBytes>("LoadBodyFromBytes"),
    method<&ClsHttpRequest::LoadBodyFromFile>("LoadBodyFromFile"),
    method<&ClsHttpRequest::LoadBodyFromSb>("LoadBodyFromSb"),
    method<&ClsHttpRequest::LoadBodyFromString>("LoadBodyFromString"),
    method<&ClsHttpRequest::RemoveAllParams>("RemoveAllParams"),
    method<&ClsHttpRequest::RemoveHeader>("RemoveHeader"),
    method<&ClsHttpRequest::RemoveParam>("RemoveParam"),
    method<&ClsHttpRequest::SetFromUrl>("SetFromUrl"),
    method<&ClsHttpRequest::StreamBodyFromFile>("StreamBodyFromFile"),
    method<&ClsHttpRequest::StreamChunkFromFile>("StreamChunkFromFile"),
};

extern constinit const ClassBinding httpRequestBinding = classBinding<ClsHttpRequest>("HttpRequest", members);

}  // namespace quarvel

#include "http/api/HttpRequest.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "bind/binding.h"

namespace quarvel {

// A request for Http.SynchronousRequest or PostUrlEncoded: set HttpVerb and Path, then give it parameters, files or a
// body. A task sends it as it was at the call.
static constexpr Member members[] = {
    // What separates the parts of an upload. Empty, as at first: a new one each time.
    property<&ClsHttpRequest::get_Boundary, &ClsHttpRequest::put_Boundary>("Boundary"),
    // Of parameters and names. "utf-8" at first.
    property<&ClsHttpRequest::get_Charset, &ClsHttpRequest::put_Charset>("Charset"),
    // Of the body, without its charset. Empty, as at first: none is sent, but files go as "multipart/form-data". A form
    // without files is "application/x-www-form-urlencoded".
    property<&ClsHttpRequest::get_ContentType, &ClsHttpRequest::put_ContentType>("ContentType"),
    // The header fields as text. Setting it replaces them all.
    secret(property<&ClsHttpRequest::get_EntireHeader, &ClsHttpRequest::put_EntireHeader>("EntireHeader")),
    // "GET" at first, which sends no body: parameters go into the URL, and files don't go at all.
    property<&ClsHttpRequest::get_HttpVerb, &ClsHttpRequest::put_HttpVerb>("HttpVerb"),
    // "1.1" at first.
    property<&ClsHttpRequest::get_HttpVersion, &ClsHttpRequest::put_HttpVersion>("HttpVersion"),
    // Without Host and Content-Type.
    property<&ClsHttpRequest::get_NumHeaderFields>("NumHeaderFields"),
    // Files and other parts of an upload count, too.
    property<&ClsHttpRequest::get_NumParams>("NumParams"),
    // What stands behind the host, with the query if there is one: "/letters?page=2".
    property<&ClsHttpRequest::get_Path, &ClsHttpRequest::put_Path>("Path"),
    // Names Charset in the Content-Type.
    property<&ClsHttpRequest::get_SendCharset, &ClsHttpRequest::put_SendCharset>("SendCharset"),
    // As AddFileForUpload2, with these bytes in place of a file.
    method<&ClsHttpRequest::AddBdForUpload>("AddBdForUpload"),
    // As AddFileForUpload, with these bytes in place of a file.
    method<&ClsHttpRequest::AddBytesForUpload>("AddBytesForUpload"),
    // As AddBytesForUpload, with the type of the content.
    method<&ClsHttpRequest::AddBytesForUpload2>("AddBytesForUpload2"),
    // Sends a file as a form does: name is that of the field. It is read when the request is sent, so true does not say
    // that it is there. HttpVerb must be "POST" or "PUT".
    method<&ClsHttpRequest::AddFileForUpload>("AddFileForUpload"),
    // As AddFileForUpload, with the type of the content, as in "image/png". Otherwise the name's ending tells it.
    method<&ClsHttpRequest::AddFileForUpload2>("AddFileForUpload2"),
    // Replaces a field of that name. A redirect to another host or port takes it along, unless it is Authorization or
    // Cookie.
    method<&ClsHttpRequest::AddHeader>("AddHeader"),
    // Signs the parameters for Amazon MWS. Call it last.
    method<&ClsHttpRequest::AddMwsSignature>("AddMwsSignature"),
    // Goes into the URL of a GET, else into the body. A name may come several times. Blanks in the name are left out.
    method<&ClsHttpRequest::AddParam>("AddParam"),
    // As AddFileForUpload, with this text, in the charset given, in place of a file.
    method<&ClsHttpRequest::AddStringForUpload>("AddStringForUpload"),
    // As AddStringForUpload, with the type of the content.
    method<&ClsHttpRequest::AddStringForUpload2>("AddStringForUpload2"),
    // A header field for one part of an upload. The first part or parameter is 0.
    method<&ClsHttpRequest::AddSubHeader>("AddSubHeader"),
    // Writes the request into a file, as it would be sent.
    method<&ClsHttpRequest::GenerateRequestFile>("GenerateRequestFile"),
    // The request as it would be sent, for a look at it. "DOMAIN" stands for the host.
    method<&ClsHttpRequest::GenerateRequestText>("GenerateRequestText"),
    // null when there is none, or it is empty.
    method<&ClsHttpRequest::GetHeaderField>("GetHeaderField"),
    // The first field is 0.
    method<&ClsHttpRequest::GetHeaderName>("GetHeaderName"),
    // The first field is 0.
    method<&ClsHttpRequest::GetHeaderValue>("GetHeaderValue"),
    // The first value of that name, in whatever case. null: there is none.
    method<&ClsHttpRequest::GetParam>("GetParam"),
    // The first parameter is 0.
    method<&ClsHttpRequest::GetParamName>("GetParamName"),
    // The first parameter is 0.
    method<&ClsHttpRequest::GetParamValue>("GetParamValue"),
    // The parameters as they stand in a query or a form: "a=1&b=x%20y".
    method<&ClsHttpRequest::GetUrlEncodedParams>("GetUrlEncodedParams"),
    // Whatever there was of a body is replaced. ContentType says what it is.
    method<&ClsHttpRequest::LoadBodyFromBd>("LoadBodyFromBd"),
    method<&ClsHttpRequest::LoadBodyFromBytes>("LoadBodyFromBytes"),
    // Reads it now. StreamBodyFromFile is for large ones.
    method<&ClsHttpRequest::LoadBodyFromFile>("LoadBodyFromFile"),
    // In the charset given.
    method<&ClsHttpRequest::LoadBodyFromSb>("LoadBodyFromSb"),
    // In the charset given.
    method<&ClsHttpRequest::LoadBodyFromString>("LoadBodyFromString"),
    // Files and other parts of an upload go, too.
    method<&ClsHttpRequest::RemoveAllParams>("RemoveAllParams"),
    method<&ClsHttpRequest::RemoveHeader>("RemoveHeader"),
    // Removes the first one of that name, whose case counts.
    method<&ClsHttpRequest::RemoveParam>("RemoveParam"),
    // Takes path and parameters from a URL, and nothing else: not its host.
    method<&ClsHttpRequest::SetFromUrl>("SetFromUrl"),
    // Sends the file as the body, without reading it into memory. It must stay until the request was sent.
    method<&ClsHttpRequest::StreamBodyFromFile>("StreamBodyFromFile"),
    // Sends a part of a file as the body. Offset and count are numbers of bytes, as text; a count of "0" goes to the
    // end. Up to 4 GB.
    method<&ClsHttpRequest::StreamChunkFromFile>("StreamChunkFromFile"),
};

extern constinit const ClassBinding httpRequestBinding = classBinding<ClsHttpRequest>("HttpRequest", members);

}  // namespace quarvel

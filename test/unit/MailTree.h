#pragma once

#include <initializer_list>
#include <string>

#include "mail/mime/MimeMessage2.h"

// MIME of mails, written like the tree that it is: mail("mixed", {leaf("text/plain", "Hi"), leaf("image/png")})

// Further fields follow the type in lines of their own.
inline std::string leaf(const std::string& type, const std::string& body = "x") {
    return (type.empty() ? "" : "Content-Type: " + type + "\r\n") + "\r\n" + body;
}

inline std::string mail(const std::string& kind, std::initializer_list<std::string> parts) {
    static int number = 0;
    const std::string boundary = "b" + std::to_string(++number) + "_";
    std::string text = "Content-Type: multipart/" + kind + "; boundary=" + boundary + "\r\n\r\n";
    for (const std::string& part : parts) text += "--" + boundary + "\r\n" + part + "\r\n";
    return text + "--" + boundary + "--\r\n";
}

// The tree back again: multipart/mixed(text/plain=Hi, image/png!a.png=x), with "!" for attachments
inline std::string shape(const quarvel::MimeMessage2& part) {
    std::string all(part.getContentType().view());
    if (part.isAttachment()) all += "!" + std::string(part.getFilename().view());
    if (!part.getBodyDb().isEmpty()) all += "=" + std::string(part.getBodyDb().text());
    if (part.getNumParts() == 0) return all;
    all += "(";
    for (int i = 0; i < part.getNumParts(); ++i) all += (i ? ", " : "") + shape(*part.getPart(i));
    return all + ")";
}

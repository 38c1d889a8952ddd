#pragma once

#include <initializer_list>
#include <string>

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

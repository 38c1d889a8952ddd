#include "net/transport/TlsDemands.h"

namespace quarvel {

std::string tlsDemands(const ConnectionSettings::Tls& tls) {
    std::string all;
    for (const TextView text : {TextView(tls.pinSet), TextView(tls.requiredName), TextView(tls.requiredValue),
                                TextView(tls.sniHostname), TextView(tls.allowedCiphers)})
        (all += text.view()) += '\n';
    all += std::to_string(tls.protocol) + '\n' + std::to_string(tls.minRsaBits) + '\n';
    return all += std::to_string(tls.clientChain ? tls.clientChain->number : 0);
}

}  // namespace quarvel

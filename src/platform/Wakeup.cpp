#include "platform/Wakeup.h"

#include <sys/eventfd.h>
#include <unistd.h>

namespace quarvel::platform {

std::shared_ptr<Wakeup> Wakeup::open() {
    const int number = ::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    return number < 0 ? nullptr : std::shared_ptr<Wakeup>(new Wakeup(number));
}

Wakeup::~Wakeup() { ::close(m_number); }

// Fails only where it is set many times over already.
void Wakeup::set() { (void)!::eventfd_write(m_number, 1); }

void Wakeup::clear() {
    eventfd_t count;
    (void)!::eventfd_read(m_number, &count);
}

}  // namespace quarvel::platform

#include "mail/email/Email2.h"

#include "Host/Exit.h"

#include "Host/GLContext.h"

#include <cstdlib>

void Host::Exit(int code)
{
    GLContext::FinishLoadingDriver();
    exit(code);
}

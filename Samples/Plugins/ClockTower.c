#include <stdint.h>

/* A native plug-in: the clock of the town. Scripts call StrikeClock; the engine calls QuarnPluginLoad before that, with
   its table of interfaces. */

typedef struct
{
    void (*log)(int32_t type, const char* message, const char* file, int32_t line);
} LogInterface;

typedef struct
{
    void* (*getInterface)(const uint64_t* guid);
    void (*registerInterface)(const uint64_t* guid, void* interface);
} Interfaces;

void QuarnPluginLoad(const Interfaces* interfaces)
{
    const uint64_t logGUID[] = {0x9E7507FA5B444D5D, 0x92FB979515EA83FC};
    const LogInterface* log = interfaces->getInterface(logGUID);
    const int32_t plainMessage = 3;
    log->log(plainMessage, "> Someone winds up the clock.", __FILE__, __LINE__);
}

/* How often it strikes. */
int32_t StrikeClock(int32_t hour)
{
    return (hour + 11) % 12 + 1;
}

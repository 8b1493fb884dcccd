#include <cstdint>

// A library as the job compiler makes them. It tells its name when it is loaded.

using Resolver = void* (*)(const char* name);

extern "C"
{
    void Initialize(Resolver resolve) asm("krall.initialize");
    void Initialize(Resolver resolve)
    {
        reinterpret_cast<void (*)(const char*)>(resolve("Test.Compiler::Note"))(LIBRARY_NAME);
    }

    /// Stands for Game.TwiceFunction::Invoke: its name is the hash of that method's signature.
    int32_t Twice(int32_t number) asm("\"040146f71b358c19bdc79401f31f4e16\"");
    int32_t Twice(int32_t number)
    {
        return number * 2;
    }
}

// Adds a number to each element, and counts how often.
#include <metal_stdlib>
using namespace metal;

struct Settings
{
    uint number;
};

kernel void computeMain(constant Settings& settings [[buffer(0)]], const device uint* source [[buffer(1)]],
                        device uint* target [[buffer(2)]], device atomic_uint* counter [[buffer(3)]],
                        uint place [[thread_position_in_grid]])
{
    target[place] = source[place] + settings.number;
    atomic_fetch_add_explicit(counter, 1, memory_order_relaxed);
}

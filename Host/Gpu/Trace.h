#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <string>
#include <vector>

namespace Host::Gpu
{
/// Writes down what command buffers and encoders are asked to do, a line for each call.
///
///     Trace trace;
///     ...                                       // draw
///     EXPECT_THAT(trace.Take(), ElementsAre("1 NewRenderCommandEncoder color0 Window Clear(0 0 0 1) Store",
///                                           "1 DrawPrimitives Triangle 0 3 1", "1 EndEncoding", "1 Commit"));
///
/// Lines begin with the command buffer's number: those made since the trace began count from 1, older ones are left
/// out. Objects appear by their label, or as "?".
class Trace
{
public:
    Trace();
    ~Trace();
    Trace(const Trace&) = delete;

    /// The calls since the last time.
    std::vector<std::string> Take();

private:
    friend void WriteCall(uint32_t commandBuffer, const char* call, std::initializer_list<std::string> arguments);

    const uint32_t m_NumberBefore;
    std::vector<std::string> m_Lines;
};

/// Hears of wrong use, such as a copy beyond a buffer's end: a sentence for each. Such calls have no effect. Unless
/// somebody listens, they go to the standard error. Any thread may call the handler, one at a time.
void SetFaultHandler(std::function<void(const std::string&)> handler);
} // namespace Host::Gpu

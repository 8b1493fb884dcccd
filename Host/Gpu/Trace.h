#pragma once

#include <functional>
#include <string>
#include <vector>

namespace Host::Gpu
{
/// Writes down what command buffers and encoders are asked to do, a line for each call.
///
///     Trace trace;
///     ...                                       // draw
///     EXPECT_THAT(trace.Take(), ElementsAre("1 NewRenderCommandEncoder color0 clear 0 0 0 1", ..., "1 Commit"));
///
/// Lines begin with the command buffer's number, counted from 1 since the trace began. There is one trace at a time.
class Trace
{
public:
    Trace();
    ~Trace();
    Trace(const Trace&) = delete;

    /// What came since the last call.
    std::vector<std::string> Take();
};

/// Hears of wrong use, such as a copy beyond a buffer's end: a sentence for each. Such calls have no effect. Unless
/// somebody listens, the sentences go to the standard error. Any thread may call it.
void SetFaultHandler(std::function<void(const std::string&)> handler);

/// Without checks wrong use is not found, and may do harm. Only for measurements.
void SetChecksEnabled(bool areEnabled);
} // namespace Host::Gpu

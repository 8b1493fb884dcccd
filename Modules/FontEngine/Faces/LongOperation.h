#pragma once

#include <cstdint>

/// Packing or drawing glyphs, from its start to its end. Others may ask meanwhile how far it has come, or cancel it:
///
///     LongOperation operation(LongOperation::kRendering);
///     for (...)
///     {
///         if (operation.IsCancelled())
///             return FontEngine::kCancelled;
///         operation.SetProgress(...);
///     }
///
/// If somebody ends the font engine meanwhile, that is done at the end of the operation. So make this object before
/// anything that must be released by then.
class LongOperation
{
public:
    /// The state of the last operation. Scripts know the numbers.
    enum State : int32_t
    {
        kIdle,
        kDone,
        kWasCancelled,
        kPacking,
        kRendering,
        kCancelling
    };

    explicit LongOperation(State state);
    LongOperation(const LongOperation&) = delete;
    ~LongOperation();

    static bool IsCancelled(); ///< returns whether somebody has asked for it
    static void SetProgress(float progress);
    static void AddProgress(float progress); ///< for jobs

    /// Returns false if no operation is running.
    static bool CancelAndDestroyLater();
};

/*
 * Tracks the running operation in atomics, so that other threads can read its progress, cancel it
 * or postpone the engine's end until it finishes.
 */
#include "Modules/FontEngine/Faces/LongOperation.h"

#include "Modules/FontEngine/FontEngine.h"

#include <atomic>

static constinit std::atomic<int32_t> s_ProcessingState = LongOperation::kIdle;
static constinit std::atomic<float> s_GenerationProgress = 0.0F;

enum Activity
{
    kInactive,
    kActive,
    kActiveThenDestroy ///< the font engine ends with the operation
};
static constinit std::atomic<Activity> s_Activity = kInactive;

LongOperation::LongOperation(State state)
{
    s_Activity = kActive;
    s_GenerationProgress = 0.0F;
    s_ProcessingState = state;
}

LongOperation::~LongOperation()
{
    s_ProcessingState = IsCancelled() ? kWasCancelled : kDone;
    // The exchange reads a postponed end and resets the activity in one step. DestroyFontEngine
    // then finds nothing running and goes ahead.
    if (s_Activity.exchange(kInactive) == kActiveThenDestroy)
        FontEngine::DestroyFontEngine();
}

bool LongOperation::IsCancelled()
{
    return s_ProcessingState == kCancelling;
}

void LongOperation::SetProgress(float progress)
{
    s_GenerationProgress = progress;
}

void LongOperation::AddProgress(float progress)
{
    s_GenerationProgress.fetch_add(progress);
}

bool LongOperation::CancelAndDestroyLater()
{
    Activity active = kActive;
    // A failed exchange puts the actual value into `active`, so a second request during the same
    // operation also returns true.
    if (!s_Activity.compare_exchange_strong(active, kActiveThenDestroy) && active == kInactive)
        return false;
    s_ProcessingState = kCancelling;
    return true;
}

void FontEngine::SendCancellationRequest()
{
    s_ProcessingState = LongOperation::kCancelling;
}

bool FontEngine::IsProcessingDone()
{
    // Relies on the order of State: the values before kPacking are at rest, and kCancelling still
    // counts as running.
    return s_ProcessingState < LongOperation::kPacking;
}

float FontEngine::GetGenerationProgress()
{
    return s_GenerationProgress;
}

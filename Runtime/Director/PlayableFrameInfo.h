#pragma once

#include "Runtime/Mono/ScriptingTypes.h"

#include <cstdint>

class Playable;
class PlayableOutput;

// Scripts know the numbers.

enum PlayState : int32_t
{
    kPlayStatePaused = 0,
    kPlayStatePlaying = 1,
    kPlayStateDelayed = 2
};

/// Why a graph is evaluated.
enum EvaluationType : uint32_t
{
    kEvaluationUpdate = 0, ///< it plays, and a frame has passed
    kEvaluationPlay = 1,
    kEvaluationStop = 2,
    kEvaluationEvaluate = 3, ///< somebody asked for it
    kEvaluationDestroy = 4
};

/// Values that a playable inherits from those above it, up to the output.
struct PlayableTreeState
{
    float effectiveWeight = 1; ///< the product of all weights on the way
    float weight = 1;          ///< of the input through which the playable was reached
    double effectiveParentDelay = 0;
    float effectiveParentSpeed = 1;
    PlayState parentPlayState = kPlayStatePlaying;
    float effectiveSpeed = 1; ///< the product of all speeds, with the playable's own
    PlayState effectivePlayState = kPlayStatePlaying;
};

/// Describes a frame while a graph is evaluated. A walk changes the base from playable to playable.
struct PlayableFrameInfo : PlayableTreeState
{
    uint64_t frameID = 0;
    double deltaTime = 0;    ///< in seconds
    uint64_t audioClock = 0; ///< the mixer's time at which the frame takes effect
    uint32_t sampleRate = 0;
    float timeScale = 1; ///< the game's; 1 for graphs that follow another clock
    ScriptingObjectPtr playerData = nullptr;
    EvaluationType evaluationType = kEvaluationUpdate;
    bool isInJob = false;
    PlayableOutput* output = nullptr;
};

/// A playable on the way from the output to the leaves.
struct TraversalContext
{
    PlayableFrameInfo& frame;
    Playable& playable;
    const TraversalContext* parent;  ///< null for the output's source
    int32_t port;                    ///< the output port that feeds the parent
    double deltaTime;                ///< what is left of the frame once delays have passed
    bool hasTopologyChanged = false; ///< in the playable or behind it
};

#pragma once

#include "Modules/Physics2D/Solver/Collision/Distance2D.h"

struct TOIInput2D
{
    const DistanceProxy2D& proxyA;
    const DistanceProxy2D& proxyB;
    Sweep2D sweepA;
    Sweep2D sweepB;
    float tMax; ///< where the sweeps end: a fraction of the way that they describe
};

struct TOIOutput2D
{
    enum State : int32_t
    {
        kUnknown,
        kFailed, ///< something may have touched, but rounding hid when
        kOverlapped,
        kTouching,
        kSeparated
    };

    State state;
    float t;
};

/// Finds the moment at which two moving shapes touch first. That is shortly before their surfaces meet: shapes that are
/// stopped there still touch a little, for the solver to correct.
TOIOutput2D TimeOfImpact(TOIInput2D input);

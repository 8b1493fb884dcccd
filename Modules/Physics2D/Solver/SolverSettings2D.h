#pragma once

#include "Modules/Physics2D/Solver/PhysicsJobOptions2D.h"

/// The tuning of all 2D worlds. Physics2DSettings fills it in, on the main thread and never during a step; until then
/// it holds what new projects have.
struct SolverSettings2D
{
    float contactOffset = 0.01F; ///< the skin around polygons, edges and chains
    float velocityThreshold = 1; ///< slower impacts don't bounce
    float maxLinearCorrection = 0.2F;
    float maxAngularCorrection = 0.13962634F;
    float maxTranslationSpeed = 100; ///< in one step
    float maxTranslationSpeedSquared = 10000;
    float maxRotationSpeed = 6.2831855F;
    float maxRotationSpeedSquared = 39.47842F;
    float baumgarteScale = 0.2F; ///< the share of an overlap that one iteration corrects
    float baumgarteTimeOfImpactScale = 0.75F;
    float timeToSleep = 0.5F;
    float linearSleepTolerance = 0.01F;
    float angularSleepTolerance = 0.034906585F;
    PhysicsJobOptions2D jobOptions;
};

inline SolverSettings2D g_SolverSettings2D;

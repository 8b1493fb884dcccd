#pragma once

/// How a cloth moves. Stiffness and damping, from 0 to 1, tell how much is made good or lost in the time of one
/// stiffness frequency.
struct ClothSettings
{
    float stretchingStiffness = 1;
    float bendingStiffness = 0;
    float damping = 0;
    float stiffnessFrequency = 10; ///< in Hertz, like the other one
    float solverFrequency = 120;   ///< steps
    float sleepThreshold = 0.1f;   ///< it sleeps when no particle has been as fast for a while; 0: never
    float inertia = 1;             ///< how much it feels that its frame speeds up, brakes and turns
    bool useTethers = true;

    float friction = 0.5f;        ///< on spheres and capsules
    float collisionMassScale = 0; ///< how much more particles weigh that touch one
    bool useContinuousCollision = true;
    float selfCollisionDistance = 0; ///< that its particles keep
    float selfCollisionStiffness = 0.2f;
};

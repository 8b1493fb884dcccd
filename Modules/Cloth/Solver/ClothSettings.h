#pragma once

/// These settings say how a cloth moves. Stiffness and damping go from 0 to 1. They tell how much is corrected or lost
/// in the time of one stiffness frequency.
struct ClothSettings
{
    float stretchingStiffness = 1;
    float bendingStiffness = 0;
    float damping = 0;
    float stiffnessFrequency = 10; ///< in Hertz, as the next one is
    float solverFrequency = 120;   ///< steps in a second: the more there are, the less does fine cloth stretch
    float sleepThreshold = 0.1F; ///< the cloth sleeps when no particle has been as fast for a while. 0: it never does.
    float inertia = 1;           ///< how much the cloth feels that its frame speeds up, brakes and turns
    bool useTethers = true;

    float friction = 0.5F;        ///< on spheres and capsules
    float collisionMassScale = 0; ///< how much heavier particles are that touch a sphere or capsule
    bool useContinuousCollision = true;
    float selfCollisionDistance = 0; ///< between particles that are further apart in the mesh
    float selfCollisionStiffness = 0.2F;
};

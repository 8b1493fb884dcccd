#pragma once

#include <cstdint>

constexpr int32_t kObstacleAvoidanceTypeCount = 5; // none, low, medium, good and high quality

/// The settings with which an agent looks for a velocity that leads past others: the weights, and the number of tries.
struct ObstacleAvoidanceParams
{
    float m_SampleCenterScale = 0.7F; ///< tries velocities around this part of the wanted one
    float m_DesiredVelocityWeight = 0.2F;
    float m_CurrentVelocityWeight = 0.1F;
    float m_ImpactTimeWeight = 2;
    uint8_t m_SampleDivisions = 7; ///< directions, up to 7
    uint8_t m_SampleRings = 3;     ///< speeds, up to 3
    uint8_t m_SampleDepth = 3;     ///< how often it looks more closely
};

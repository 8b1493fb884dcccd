#pragma once

#include "Modules/AI/Steering/ObstacleAvoidanceParams.h"
#include "Runtime/Math/Float4.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Math/Vector2f.h"

/// Finds a velocity that leads past others, for one agent at a time:
///
///     query.Reset(position, rotation, radius, height);
///     query.AddCircle(...);
///     query.AddWall(...);
///     const Vector3f velocity = query.SampleVelocityAdaptive(current, desired, params, maxSpeed, horizon);
///
/// What is added is in the world. Inside, all is seen from above, around the agent, with the ground below it level:
/// Vector2f are x and z there. There is room for 104 of each kind.
class ObstacleAvoidanceQuery
{
public:
    void Reset(const Vector3f& position, const Quaternionf& surfaceRotation, float radius, float height);

    /// Adds somebody to avoid. The radius is that of both together. `weight` tells how much of the way this agent has
    /// to go: 0.5, when the other one makes way, too.
    void AddCircle(const Vector3f& position, const Vector3f& velocity, float radius, float weight);
    /// Adds a wall, which only counts for those who stand to its right.
    void AddWall(const Vector3f& start, const Vector3f& end);
    // These add obstacles. The sizes are halves, along the axes.
    void AddCapsuleObstacle(const Vector3f& center, const Vector3f& size, const Vector3f& axis,
                            const Vector3f& velocity);
    void AddBoxObstacle(const Vector3f& center, const Vector3f& size, const Vector3f& xAxis, const Vector3f& yAxis,
                        const Vector3f& zAxis, const Vector3f& velocity);

    /// The height of a place above the agent's feet.
    float GetLocalHeight(const Vector3f& position) const { return m_WorldToLocal.MultiplyPoint3(position).y; }

    /// Finds the velocity. `sampleCount` tells how many it has tried, and may be null.
    Vector3f SampleVelocityAdaptive(const Vector3f& velocity, const Vector3f& desiredVelocity,
                                    const ObstacleAvoidanceParams& params, float maxSpeed, float horizon,
                                    int32_t* sampleCount = nullptr);

private:
    struct Circle
    {
        Vector2f position, velocity;
        float radius, weight;
    };
    /// Four circles side by side, as the agent meets them in one search.
    struct FourCircles
    {
        Float4 GetContactTimes(const Vector2f& candidate) const;

        Float4 x, y;
        Float4 velocityX, velocityY; // with the agent's part in making way
        Float4 gapSqr;               // below 0: they overlap
    };
    struct Wall
    {
        Vector2f start, end;
        float weight;
    };
    struct MovingSegment
    {
        Vector2f start, end, velocity;
        float radius;
        Vector2f center, direction;
        float halfLength;
    };
    template <class T>
    struct List
    {
        static constexpr int32_t kCapacity = 104;
        void Add(const T& item)
        {
            if (count < kCapacity)
                items[count++] = item;
        }
        const T* begin() const { return items; }
        const T* end() const { return items + count; }

        int32_t count = 0;
        T items[kCapacity];
    };

    Vector2f ToLocalDirection(const Vector3f& direction) const;
    void AddMovingSegment(const Vector2f& start, const Vector2f& end, const Vector2f& velocity, float radius);
    void PrepareCircles(const Vector2f& velocity);
    /// The penalty of a candidate: the lower, the better. It is only exact when it is below `least`.
    float ProcessSample(const Vector2f& candidate, const Vector2f& velocity, const Vector2f& desiredVelocity,
                        float least) const;
    /// The time until the agent runs into something at this velocity. It is no longer than the horizon.
    float GetFreeTime(const Vector2f& candidate) const;

    List<Circle> m_Circles;
    FourCircles m_FourCircles[List<Circle>::kCapacity / 4];
    List<Wall> m_Walls;
    List<MovingSegment> m_MovingSegments;
    ObstacleAvoidanceParams m_Params;
    Matrix4x4f m_WorldToLocal;
    float m_AgentRadius = 0;
    float m_AgentHeight = 0;
    float m_Horizon = 0;
    float m_InvHorizon = 0;
    float m_InvMaxSpeed = 0;
};

#pragma once

#include "Modules/Physics2D/Effectors/Effector2D.h"

struct BuoyancySettings2D
{
    void Limit();

    float surfaceLevel = 0; ///< above the game object, before its scale
    float density = 2;
    float linearDrag = 5;
    float angularDrag = 5;
    float flowAngle = 0; ///< in degrees, in the world
    float flowMagnitude = 0;
    float flowVariation = 0;
};

/// Water: what is in it floats, and drifts with its flow.
class BuoyancyEffector2D final : public WithSettings2D<Effector2D, BuoyancySettings2D>
{
    DECLARE_NATIVE_CLASS(BuoyancyEffector2D, Effector2D, 253)
    DECLARE_OBJECT_TRANSFER()

public:
    using WithSettings2D::WithSettings2D;

    bool IsForTriggers() const override { return true; }

protected:
    void Apply(float step) override;
    void SettingsChanged(const Settings& old) override;

private:
    EffectorRandom2D m_Random;
};

/// The part of a fixture that lies below a height in the world. Lines have no area.
struct SubmergedPart2D
{
    SubmergedPart2D(const PhysicsFixture2D& fixture, float surfaceHeight);

    float area = 0;
    Vector2f center = Vector2f::kZero; ///< in the world

private:
    void AddCircle(const Vector2f& circleCenter, float radius, float surfaceHeight);
    void AddPolygon(const PhysicsFixture2D& fixture, const Vector2f* vertices, int32_t count, float surfaceHeight);
};

#pragma once

#include "Modules/Physics2D/Effectors/Effector2D.h"

/// The points between which an effector's force acts. Known to data and scripts by number.
enum EffectorSelection2D : int32_t
{
    kSelectRigidbody2D = 0, ///< its centre of mass
    kSelectCollider2D = 1   ///< the middle of what touches; so is every other number
};

struct AreaSettings2D
{
    void Limit();

    bool useGlobalAngle = false; ///< false: the force turns with the effector
    float forceAngle = 0;        ///< in degrees
    float forceMagnitude = 10;
    float forceVariation = 0;
    EffectorSelection2D forceTarget = kSelectRigidbody2D;
    float drag = 0;
    float angularDrag = 0;
};

/// Pushes everything in it the same way, as wind does.
class AreaEffector2D final : public WithSettings2D<Effector2D, AreaSettings2D>
{
    DECLARE_NATIVE_CLASS(AreaEffector2D, Effector2D, 249)
    DECLARE_OBJECT_TRANSFER()

public:
    using WithSettings2D::WithSettings2D;
    static void InitializeClass();

    void CheckConsistency() override;
    bool IsForTriggers() const override { return true; }

protected:
    void Apply(float step) override;

private:
    EffectorRandom2D m_Random;
};

/// How a force changes with the distance. Known to data and scripts by number.
enum EffectorForceMode2D : int32_t
{
    kConstantForce2D = 0,
    kInverseLinearForce2D = 1,
    kInverseSquaredForce2D = 2
};

struct PointSettings2D
{
    void Limit();

    float forceMagnitude = -10; ///< away from the effector
    float forceVariation = 0;
    float distanceScale = 1;
    EffectorSelection2D forceSource = kSelectRigidbody2D;
    EffectorSelection2D forceTarget = kSelectRigidbody2D;
    EffectorForceMode2D forceMode = kConstantForce2D;
    float drag = 0;
    float angularDrag = 0;
};

/// Pulls everything in it to a point, or drives it away.
class PointEffector2D final : public WithSettings2D<Effector2D, PointSettings2D>
{
    DECLARE_NATIVE_CLASS(PointEffector2D, Effector2D, 250)
    DECLARE_OBJECT_TRANSFER()

public:
    using WithSettings2D::WithSettings2D;

    void CheckConsistency() override;
    bool IsForTriggers() const override { return true; }

protected:
    void Apply(float step) override;

private:
    Vector2f GetForceAt(const Vector2f& way, float magnitude) const;

    EffectorRandom2D m_Random;
};

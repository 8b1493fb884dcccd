#pragma once

#include "Modules/Physics2D/Joints/AnchoredJoint2D.h"

struct DistanceSettings2D
{
    void Limit();
    bool operator==(const DistanceSettings2D&) const = default;

    bool autoConfigureDistance = true; ///< the distance that there is when the joint is built
    float distance = 1;
    bool maxDistanceOnly = false; ///< makes a rope of it instead of a rod
};

/// Holds two points at a distance.
class DistanceJoint2D final : public JointWithSettings2D<AnchoredJoint2D, DistanceSettings2D>
{
    DECLARE_NATIVE_CLASS(DistanceJoint2D, AnchoredJoint2D, 232)
    DECLARE_OBJECT_TRANSFER()

public:
    using JointWithSettings2D::JointWithSettings2D;

    void Reset() override;

protected:
    void Build(const JointBodies2D& bodies) override;
    void ApplySettings() override;
    bool MustRebuild(const Settings& old) const override { return old.maxDistanceOnly != m_Settings.maxDistanceOnly; }
};

struct SpringSettings2D
{
    void Limit();
    bool operator==(const SpringSettings2D&) const = default;

    bool autoConfigureDistance = true;
    float distance = 1;
    float dampingRatio = 0;
    float frequency = 1;
};

/// Pulls two points to a distance, as a spring does.
class SpringJoint2D final : public JointWithSettings2D<AnchoredJoint2D, SpringSettings2D>
{
    DECLARE_NATIVE_CLASS(SpringJoint2D, AnchoredJoint2D, 231)
    DECLARE_OBJECT_TRANSFER()

public:
    using JointWithSettings2D::JointWithSettings2D;

    void Reset() override;

protected:
    void Build(const JointBodies2D& bodies) override;
    void ApplySettings() override;
};

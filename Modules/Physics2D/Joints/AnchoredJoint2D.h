#pragma once

#include "Modules/Physics2D/Joints/Joint2D.h"

/// A joint that holds a point of its own body at a point of the other one. Points are those of the game objects, before
/// their scale; without another body, the other point lies in the world.
class AnchoredJoint2D : public Joint2D
{
    DECLARE_NATIVE_CLASS(AnchoredJoint2D, Joint2D, 229)
    DECLARE_OBJECT_TRANSFER()

public:
    using Joint2D::Joint2D;

    void CheckConsistency() override;
    void Reset() override;

    const Vector2f& GetAnchor() const { return m_Anchor; }
    void SetAnchor(const Vector2f& anchor) { Store(m_Anchor, anchor); }
    const Vector2f& GetConnectedAnchor() const { return m_ConnectedAnchor; }
    void SetConnectedAnchor(const Vector2f& anchor) { Store(m_ConnectedAnchor, anchor); }
    bool GetAutoConfigureConnectedAnchor() const { return m_AutoConfigureConnectedAnchor; }
    /// Sets whether the other anchor begins where the own one is, each time the joint is built.
    void SetAutoConfigureConnectedAnchor(bool automatic) { Store(m_AutoConfigureConnectedAnchor, automatic); }

protected:
    /// The anchors as seen from their bodies.
    struct Anchors
    {
        Vector2f own;
        Vector2f connected;
    };
    Anchors FindAnchors(const JointBodies2D& bodies);
    static float FindDistance(const Anchors& anchors, const JointBodies2D& bodies);
    Anchors GetStoredAnchors() const;

    bool m_AutoConfigureConnectedAnchor = true;

private:
    template <class T>
    void Store(T& field, const T& value)
    {
        field = value;
        ReportObjectChanged(this);
        if (GetJoint())
            Rebuild();
    }

    Vector2f m_Anchor = Vector2f::kZero;
    Vector2f m_ConnectedAnchor = Vector2f::kZero;
};

/// Lets a joint that is rebuilt go on with the angle that it had, however far the bodies have turned.
class ReferenceAngle2D
{
public:
    /// Finds the angle from which a joint between these bodies counts.
    float Find(const JointBodies2D& bodies);
    /// Keeps the joint's angle before the joint goes.
    void Keep(const PhysicsJoint2D& joint, float referenceAngle);
    void Forget() { m_IsKept = false; }

private:
    float m_Angle = 0;
    float m_Difference = 0; // the difference between the bodies' angles at that time
    bool m_IsKept = false;
};

#pragma once

#include "Modules/Physics2D/Solver/PhysicsBody2D.h"
#include "Modules/Physics2D/Solver/PhysicsContact2D.h"
#include "Modules/Physics2D/WithSettings2D.h"
#include "Runtime/BaseClasses/BitField.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/GameCode/Behaviour.h"

/// A contact of an effector's collider, which is one side of the contact.
struct EffectorContact2D
{
    PhysicsFixture2D& GetOwn() const { return isOwnFirst ? *contact->fixtureA : *contact->fixtureB; }
    PhysicsFixture2D& GetOther() const { return isOwnFirst ? *contact->fixtureB : *contact->fixtureA; }
    PhysicsBody2D& GetOtherBody() const { return *GetOther().body; }
    /// The points of the contact in the world. The normal points away from the effector.
    WorldManifold2D GetPoints() const;
    // These give the middle of the box around one side.
    Vector2f GetOwnMiddle() const;
    Vector2f GetOtherMiddle() const { return GetOtherBox().GetCenter(); }
    AABB2D GetOtherBox() const;

    PhysicsContact2D* contact;
    bool isOwnFirst;
};

/// Varies a force or a speed. Each effector begins with the same numbers.
class EffectorRandom2D
{
public:
    /// A value that lies up to the variation away from the base.
    float Vary(float base, float variation) { return base + Next() * variation; }

private:
    float Next(); ///< a number from 0 to 1, both included

    uint32_t m_State[4] = {0, 1, 0x6C078966, 0x714ACB3F};
};

/// Changes how things fare that touch the colliders beside it, those that have "used by effector": it drives them, or
/// decides whether they collide at all.
///
/// It knows its contacts while they last. After each step, it may work on them; forces count in the next one. Main
/// thread only, but for its mask, which contact filters read.
class Effector2D : public Behaviour
{
    DECLARE_NATIVE_CLASS(Effector2D, Behaviour, 248)
    DECLARE_OBJECT_TRANSFER()

public:
    Effector2D(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true), m_Contacts(label) {}

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void Reset() override;
    void AddToManager() override;
    void RemoveFromManager() override;

    bool GetUseColliderMask() const { return m_UseColliderMask; }
    void SetUseColliderMask(bool use);
    uint32_t GetColliderMask() const { return m_ColliderMask.m_Bits; } ///< layers that may touch its colliders
    void SetColliderMask(uint32_t layers);
    virtual bool IsForTriggers() const = 0; ///< false for effectors of colliders that stop what they meet

    // --- For scenes ---

    // Called when the contact's two fixtures begin or cease to touch. Tells all effectors that are concerned.
    static void BeginContact(PhysicsContact2D& contact);
    static void EndContact(PhysicsContact2D& contact);
    /// Gives the contact the friction and bounciness of its colliders, as their effectors want them. Returns whether
    /// they have changed.
    static bool RefreshMaterials(PhysicsContact2D& contact);

    /// Called after a step.
    void Update(float step)
    {
        if (!m_Contacts.empty())
            Apply(step);
    }

protected:
    virtual void Apply(float step) = 0;
    virtual void ContactBegins(const EffectorContact2D& contact) {}
    /// Changes the friction and bounciness of a contact. It has those of its colliders, or what another effector wants.
    virtual void AdjustMaterials(const EffectorContact2D& contact) {}
    /// Decides again about everything that the effector's colliders touch.
    virtual void RefreshColliders();

    const dynamic_array<EffectorContact2D>& GetContacts() const { return m_Contacts; }
    void WakeContactBodies() const;
    void RefreshContactMaterials();
    /// Calls `function(first, end)` for the contacts of each dynamic body that touches it.
    template <class Function>
    void ForEachBody(const Function& function);

private:
    /// Calls the function for the effector of the contact, if there is one.
    template <class Function>
    static void ForEachSide(PhysicsContact2D& contact, const Function& function);
    void SortContactsByBody();

    bool m_UseColliderMask = true;
    BitField m_ColliderMask{UINT32_MAX};
    dynamic_array<EffectorContact2D> m_Contacts;
    ListNode<Effector2D> m_SceneNode{this}; // while it is enabled
};

template <class Function>
void Effector2D::ForEachBody(const Function& function)
{
    SortContactsByBody();
    const EffectorContact2D* const end = m_Contacts.end();
    for (const EffectorContact2D* first = m_Contacts.begin(); first < end;)
    {
        const EffectorContact2D* next = first + 1;
        while (next < end && &next->GetOtherBody() == &first->GetOtherBody())
            ++next;
        if (first->GetOtherBody().IsDynamic())
            function(first, next);
        first = next;
    }
}

/// The largest angle in data, which falls short of a full turn.
constexpr float kLargestAngle2D = 359.9999F;

/// Pushes a body, which wakes up. The force acts at a point in the world.
void PushBody2D(PhysicsBody2D& body, const Vector2f& force, const Vector2f& point);
/// Slows the body down, as a thick medium does.
void BrakeBody2D(PhysicsBody2D& body, float drag, float angularDrag, float step);

#pragma once

#include "Modules/Animation/Constraints/ConstraintJob.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GameCode/Behaviour.h"

#include <span>

class Transform;

/// A transform that a constraint follows, and how much.
struct ConstraintSource
{
    bool operator==(const ConstraintSource&) const = default;

    static const char* GetTypeString() { return "ConstraintSource"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(sourceTransform, "sourceTransform");
        transfer.Transfer(weight, "weight");
    }

    PPtr<Transform> sourceTransform;
    float weight = 0;
};

/// Finds the place of a constraint among others: see SortConstraintsByDependencies.
struct ConstraintRank
{
    int64_t rank = 0;
    int64_t rankInHierarchy = 0;
    const IConstraint* lastVisitor = nullptr;
    uint32_t place = 0;    ///< in the order, if it has one
    bool isAlone = false;  ///< whether its hierarchy has no other constraint
    bool isSorted = false; ///< whether it has a place in the order
};

/// Ties the transform of its game object to others, its sources: after every animation, and before scripts update late,
/// the ConstraintManager places it.
///
///     auto* follow = gameObject.GetComponent<PositionConstraint>();
///     follow->AddSource({lamp.GetTransform(), 1});
///     follow->SetActive(true);
///
/// It works while it is enabled, active, and has sources. When these are gone, or their weights add up to nothing, the
/// transform takes its values at rest: those that it had when the constraint was added.
/// Main thread only.
class IConstraint : public Behaviour
{
    DECLARE_NATIVE_CLASS(IConstraint, Behaviour, 285090594)

public:
    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;
    void AddToManager() override;
    void RemoveFromManager() override;
    void Deactivate(DeactivateOperation operation) override;

    /// The weight, from 0 (at rest) to 1. Scripts may go beyond; what is stored does not.
    float GetWeight() const { return m_Weight; }
    void SetWeight(float weight) { Store(m_Weight, weight); }
    bool GetActive() const { return m_IsActive; }
    void SetActive(bool isActive) { StoreDependency(m_IsActive, isActive); }
    /// Always true. Only an unlocked constraint would learn its offsets from how things are moved, and players don't
    /// unlock any.
    bool GetIsLocked() const { return true; }
    void SetIsLocked(bool) { ReportObjectChanged(this); }

    // --- Sources. One that isn't there reads as none, and takes nothing. ---

    const dynamic_array<ConstraintSource>& GetSources() const { return m_Sources; }
    void SetSources(std::span<const ConstraintSource> sources);
    int32_t AddSource(const ConstraintSource& source); ///< returns its index
    virtual void RemoveSource(int32_t index);
    ConstraintSource GetSource(int32_t index) const { return HasSource(index) ? m_Sources[index] : ConstraintSource(); }
    void SetSource(int32_t index, const ConstraintSource& source);

    // --- For the ConstraintManager ---

    /// Writes all settings but the weight, the transform and the sources, which are the same for all constraints.
    virtual void Describe(ConstraintComponentData& data) const = 0;
    virtual void DescribeSource(size_t, ConstraintSourceData&) const {}
    /// Whether the constraint does anything while it is enabled.
    bool HasWork() const { return m_IsActive && !m_Sources.empty(); }
    ConstraintRank& GetRank() { return m_Rank; }
    const ConstraintRank& GetRank() const { return m_Rank; }

protected:
    using Behaviour::Behaviour;

    /// Called when the number of sources may have changed.
    virtual void MatchSources() {}

    bool HasSource(int32_t index) const { return size_t(index) < m_Sources.size(); }

    template <class T>
    void Store(T& field, const T& value)
    {
        field = value;
        OnValueChanged();
    }
    /// Stores a setting that decides whether the constraint works, or on which transforms it depends.
    template <class T>
    void StoreDependency(T& field, const T& value)
    {
        if (field != value)
            OnDependenciesChanged();
        Store(field, value);
    }
    void OnValueChanged();
    void OnDependenciesChanged();

    // All constraints store these fields: the weight first, and the rest behind their own fields.
    template <class TransferFunction>
    void TransferWeight(TransferFunction& transfer)
    {
        Behaviour::Transfer(transfer);
        transfer.SetVersion(2);
        transfer.Transfer(m_Weight, "m_Weight");
    }
    template <class TransferFunction>
    void TransferActiveAndSources(TransferFunction& transfer)
    {
        transfer.Transfer(m_IsActive, "m_Active");
        if (transfer.IsVersionSmallerOrEqual(1))
            transfer.Transfer(m_IsActive, "m_IsContraintActive"); // sic
        transfer.Align();
        transfer.Transfer(m_Sources, "m_Sources");
        transfer.Align();
    }

private:
    void OnSourcesChanged();

    dynamic_array<ConstraintSource> m_Sources;
    float m_Weight = 1;
    bool m_IsActive = false;

    ListNode<IConstraint> m_EnabledNode{this};
    ListNode<IConstraint> m_KnownNode{this};
    ConstraintRank m_Rank;
};

/// Some of the axes, added up: x is 1, y is 2, and z is 4.
using ConstraintAxes = uint8_t;
constexpr ConstraintAxes kAllAxes = 7;

/// Transfers a mask of axes as three truth values, whose names end in X, Y and Z.
template <class TransferFunction>
void TransferAxes(TransferFunction& transfer, ConstraintAxes& axes, const char* x, const char* y, const char* z)
{
    const char* const names[] = {x, y, z};
    for (int i = 0; i < 3; ++i)
    {
        bool isConstrained = axes >> i & 1;
        transfer.Transfer(isConstrained, names[i]);
        axes = ConstraintAxes((axes & ~(1 << i)) | isConstrained << i);
    }
}

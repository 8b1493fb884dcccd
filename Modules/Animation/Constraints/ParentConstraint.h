#pragma once

#include "Modules/Animation/Constraints/IConstraint.h"

/// Moves and turns as if it were a child of its sources. Each has an offset of its own: where the child lies in it.
/// Rotations are Euler angles in degrees.
class ParentConstraint final : public IConstraint
{
    DECLARE_NATIVE_CLASS(ParentConstraint, IConstraint, 1773428102)
    DECLARE_OBJECT_TRANSFER()

public:
    ParentConstraint(MemLabelId label, ObjectCreationMode mode) : IConstraint(label, mode, true) {}

    void Reset() override;
    void ResetFromComponents() override;
    void RemoveSource(int32_t index) override;
    void Describe(ConstraintComponentData& data) const override;
    void DescribeSource(size_t index, ConstraintSourceData& data) const override;

    const Vector3f& GetTranslationAtRest() const { return m_TranslationAtRest; }
    void SetTranslationAtRest(const Vector3f& translation) { Store(m_TranslationAtRest, translation); }
    const Vector3f& GetRotationAtRest() const { return m_RotationAtRest; }
    void SetRotationAtRest(const Vector3f& rotation) { Store(m_RotationAtRest, rotation); }
    uint32_t GetTranslationAxes() const { return m_TranslationAxes; }
    void SetTranslationAxes(uint32_t axes) { Store(m_TranslationAxes, ConstraintAxes(axes & kAllAxes)); }
    uint32_t GetRotationAxes() const { return m_RotationAxes; }
    void SetRotationAxes(uint32_t axes) { Store(m_RotationAxes, ConstraintAxes(axes & kAllAxes)); }

    /// Offsets by the sources' indices. Scripts may give more than there are sources, or fewer: those missing are zero.
    using Offsets = dynamic_array<Vector3f>;
    const Offsets& GetTranslationOffsets() const { return m_TranslationOffsets; }
    void SetTranslationOffsets(std::span<const Vector3f> offsets) { StoreAll(m_TranslationOffsets, offsets); }
    Vector3f GetTranslationOffset(int32_t source) const { return GetOffset(m_TranslationOffsets, source); }
    void SetTranslationOffset(int32_t source, const Vector3f& v) { StoreOne(m_TranslationOffsets, source, v); }
    const Offsets& GetRotationOffsets() const { return m_RotationOffsets; }
    void SetRotationOffsets(std::span<const Vector3f> offsets) { StoreAll(m_RotationOffsets, offsets); }
    Vector3f GetRotationOffset(int32_t source) const { return GetOffset(m_RotationOffsets, source); }
    void SetRotationOffset(int32_t source, const Vector3f& v) { StoreOne(m_RotationOffsets, source, v); }

protected:
    void MatchSources() override;

private:
    static Vector3f GetOffset(const Offsets& offsets, size_t source)
    {
        return source < offsets.size() ? offsets[source] : Vector3f::kZero;
    }
    void StoreOne(Offsets& offsets, size_t source, const Vector3f& offset);
    void StoreAll(Offsets& offsets, std::span<const Vector3f> given);

    Vector3f m_TranslationAtRest = Vector3f::kZero;
    Vector3f m_RotationAtRest = Vector3f::kZero;
    Offsets m_TranslationOffsets;
    Offsets m_RotationOffsets;
    ConstraintAxes m_TranslationAxes = kAllAxes;
    ConstraintAxes m_RotationAxes = kAllAxes;
};

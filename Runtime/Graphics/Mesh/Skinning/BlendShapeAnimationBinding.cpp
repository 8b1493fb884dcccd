/*
 * Connects animation curves named after blend shapes with the weights of a SkinnedMeshRenderer.
 * GenerateBinding turns the shape's name into a CRC32 hash, BindValue hands this hash on to the
 * curve, and reading or writing a value looks it up in the renderer each time. Two further methods
 * translate between such names and the property paths of the array of weights.
 */
#include "Runtime/Graphics/Mesh/Skinning/BlendShapeAnimationBinding.h"

#include "Runtime/BaseClasses/ValueTypes.h"
#include "Runtime/Core/CRC32.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/ParseNumber.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Modules/AnimationModuleInterface.h"

namespace
{
constexpr core::string_ref kAttributePrefix = "blendShape.";
constexpr core::string_ref kPathPrefix = "m_BlendShapeWeights.Array.data[";

// Null when the target is no skinned renderer or has no mesh.
const BlendShapeData* FindBlendShapes(Object& target)
{
    const auto* renderer = target.Is<SkinnedMeshRenderer>() ? static_cast<SkinnedMeshRenderer*>(&target) : nullptr;
    const Mesh* mesh = renderer ? renderer->GetMesh() : nullptr;
    return mesh ? &mesh->GetSharedMeshData().blendShapes : nullptr;
}

// The cast is unchecked, so the curve's target has to be a SkinnedMeshRenderer. The binding is
// registered for that type.
SkinnedMeshRenderer& GetRenderer(const BoundCurve& curve)
{
    return static_cast<SkinnedMeshRenderer&>(*curve.target);
}

/// "blendShape.Smile": the weight of a blend shape. It is bound by its name: faces are exchanged while they smile, and
/// the next mesh may have the shape elsewhere, or not at all.
class BlendShapeAnimationBinding final : public AnimationBindingInterface
{
public:
    float GetFloatValue(const BoundCurve& curve) const override
    {
        const SkinnedMeshRenderer& renderer = GetRenderer(curve);
        return renderer.GetBlendShapeWeight(uint32_t(renderer.FindBlendShape(curve.propertyIndex)));
    }
    void SetFloatValue(const BoundCurve& curve, float value) const override
    {
        SkinnedMeshRenderer& renderer = GetRenderer(curve);
        // The value is dropped when the present mesh lacks the shape.
        if (const int32_t shape = renderer.FindBlendShape(curve.propertyIndex); shape >= 0)
            renderer.SetBlendShapeWeight(uint32_t(shape), value);
    }
    // Weights are floats, and GenerateBinding refuses such curves, so there is nothing to read or
    // write.
    void SetPPtrValue(const BoundCurve&, int32_t) const override {}
    int32_t GetPPtrValue(const BoundCurve&) const override { return 0; }

    bool GenerateBinding(core::string_ref attribute, bool isPPtrCurve, GenericBinding& binding) const override
    {
        if (isPPtrCurve || !attribute.starts_with(kAttributePrefix))
            return false;
        const core::string_ref name = attribute.substr(kAttributePrefix.size());
        // Only the part after the prefix is hashed: "Smile" for "blendShape.Smile". The binding
        // doesn't keep the name itself.
        binding.attribute = CRC32End(CRC32Update(CRC32Begin(), name.data(), name.size()));
        return true;
    }
    const NativeTypeRecord* BindValue(Object&, const GenericBinding& binding, uint32_t& propertyIndex) const override
    {
        // Holds the hash, not a position in the mesh, which is why the other methods pass it to
        // FindBlendShape.
        propertyIndex = binding.attribute;
        return &GetValueType(kFloatType);
    }

    core::string PropertyPathToAttribute(Object& target, core::string_ref propertyPath) const override
    {
        const BlendShapeData* shapes = FindBlendShapes(target);
        if (!shapes || !propertyPath.starts_with(kPathPrefix))
            return {};
        // For "m_BlendShapeWeights.Array.data[3]" the text left is "3]", and the number is 3.
        const int32_t shape = core::StringToInt(propertyPath.substr(kPathPrefix.size()));
        // As an unsigned number a negative one becomes very large, so one comparison covers both
        // ends.
        if (uint32_t(shape) >= shapes->channels.size())
            return {};
        return core::string(kAttributePrefix) + shapes->GetChannelName(shape);
    }
    core::string AttributeToPropertyPath(const BoundCurve& curve) const override
    {
        // The position is that in the renderer's present mesh, so the path for the same curve can
        // change with the mesh.
        return core::string(kPathPrefix) + core::IntToString(GetRenderer(curve).FindBlendShape(curve.propertyIndex)) +
               "]";
    }
};
} // namespace

void RegisterBlendShapeAnimationBinding()
{
    constexpr uint32_t kBlendShapeBinding = 20; // as stored clips know it
    // Static, so that the object is still there after this function returns.
    static const BlendShapeAnimationBinding s_Binding;
    if (AnimationModuleInterface* animation = GetAnimationModuleInterface())
        animation->RegisterCustomBinding(SkinnedMeshRenderer::GetClassType(), kBlendShapeBinding, s_Binding);
}

#include "Runtime/Camera/Camera.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/Lines/LineRenderer.h"
#include "Runtime/Graphics/Lines/TrailRenderer.h"
#include "Runtime/Graphics/Mesh.h"

#define LINE "QuarnEngine.LineRenderer"
#define TRAIL "QuarnEngine.TrailRenderer"

namespace
{
// --- What both have ---

template <auto kMember>
auto GetParameter(const StripRenderer& self)
{
    return self.GetParameters().*kMember;
}
template <auto kMember, class T>
void SetParameter(StripRenderer& self, T value)
{
    self.SetParameter(kMember, value);
}
template <auto kMember>
void BindParameter(const char* className, const char* property)
{
    using T = std::remove_cvref_t<decltype(std::declval<const LineParameters&>().*kMember)>;
    BindProperty<&GetParameter<kMember>, &SetParameter<kMember, T>>(className, property);
}

/// An end of the curve or the gradient.
template <auto kGet, auto kSet, class T>
void BindEnd(const char* className, const char* property)
{
    BindProperty<[](const StripRenderer& self) { return (self.GetParameters().*kGet)(); },
                 [](StripRenderer& self, const T& value)
                 {
                     if (!((self.GetParameters().*kGet)() == value))
                         (self.ChangeParameters().*kSet)(value);
                 }>(className, property);
}

void BindLook(const char* className)
{
    using P = LineParameters;
    BindEnd<&P::GetStartColor, &P::SetStartColor, ColorRGBAf>(className, "startColor");
    BindEnd<&P::GetEndColor, &P::SetEndColor, ColorRGBAf>(className, "endColor");
    BindProperty<[](const StripRenderer& self) { return self.GetParameters().GetStartWidth(); },
                 [](StripRenderer& self, float width)
                 {
                     if (self.GetParameters().NeedsStartWidth(width))
                         self.ChangeParameters().SetStartWidth(width);
                 }>(className, "startWidth");
    BindProperty<[](const StripRenderer& self) { return self.GetParameters().GetEndWidth(); },
                 [](StripRenderer& self, float width)
                 {
                     if (self.GetParameters().NeedsEndWidth(width))
                         self.ChangeParameters().SetEndWidth(width);
                 }>(className, "endWidth");
    BindParameter<&P::widthMultiplier>(className, "widthMultiplier");
    BindParameter<&P::numCornerVertices>(className, "numCornerVertices");
    BindParameter<&P::numCapVertices>(className, "numCapVertices");
    BindParameter<&P::alignment>(className, "alignment");
    BindParameter<&P::textureMode>(className, "textureMode");
    BindParameter<&P::generateLightingData>(className, "generateLightingData");
    BindParameter<&P::shadowBias>(className, "shadowBias");
    BindProperty<&GetParameter<&P::textureScale>, [](StripRenderer& self, const Vector2f& scale)
                 { self.SetParameter(&P::textureScale, scale); }>(className, "textureScale");
    BindProperty<&StripRenderer::GetMaskInteraction, &StripRenderer::SetMaskInteraction>(className, "maskInteraction");
}

template <class T>
void BindPositions(const char* setPosition, const char* getPosition, const char* getPositions, const char* setPositions,
                   const char* getWithMemory, const char* setWithMemory)
{
    BindInternalCall<&T::SetPosition>(setPosition);
    BindInternalCall<&T::GetPosition>(getPosition);
    BindInternalCall(getPositions, [](T& self, Required<std::span<Vector3f>, "positions"> positions)
                     { return self.GetPositions(positions); });
    BindInternalCall(setPositions, [](T& self, Required<std::span<const Vector3f>, "positions"> positions)
                     { self.SetPositions(positions); });
    BindInternalCall(getWithMemory,
                     [](T& self, Vector3f* positions, int32_t count) {
                         return self.GetPositions({positions, size_t(std::max(count, 0))});
                     });
    BindInternalCall(setWithMemory,
                     [](T& self, const Vector3f* positions, int32_t count) {
                         self.SetPositions({positions, size_t(std::max(count, 0))});
                     });
}
#define POSITION_CALLS(CLASS)                                                                                          \
    CLASS "::SetPosition_Injected", CLASS "::GetPosition_Injected", CLASS "::GetPositions", CLASS "::SetPositions",    \
        CLASS "::GetPositionsWithNativeContainer", CLASS "::SetPositionsWithNativeContainer"

void BindCommonCalls()
{
    using Curve = AnimationCurveTpl<float>;
    BindLook(LINE);
    BindLook(TRAIL);
    BindPositions<LineRenderer>(POSITION_CALLS(LINE));
    BindPositions<TrailRenderer>(POSITION_CALLS(TRAIL));
    for (const char* name : {LINE "::GetWidthCurveCopy", TRAIL "::GetWidthCurveCopy"})
        BindInternalCall(name, [](const StripRenderer& self) { return self.GetParameters().widthCurve; });
    for (const char* name : {LINE "::SetWidthCurve", TRAIL "::SetWidthCurve"})
        BindInternalCall(name, [](StripRenderer& self, Required<Curve, "curve"> curve)
                         { self.ChangeParameters().widthCurve = *curve; });
    for (const char* name : {LINE "::GetColorGradientCopy", TRAIL "::GetColorGradientCopy"})
        BindInternalCall(name, [](const StripRenderer& self) { return self.GetParameters().colorGradient; });
    for (const char* name : {LINE "::SetColorGradient", TRAIL "::SetColorGradient"})
        BindInternalCall(name, [](StripRenderer& self, Required<Gradient, "curve"> gradient)
                         { self.ChangeParameters().colorGradient = *gradient; });
    for (const char* name : {LINE "::BakeMesh", TRAIL "::BakeMesh"})
        BindInternalCall(name, [](StripRenderer& self, Required<Mesh, "mesh"> mesh, Required<Camera, "camera"> camera,
                                  bool useTransform) { self.BakeMesh(*mesh, *camera, useTransform); });
}

const CoreInternalCalls s_Calls(
    []
    {
        BindCommonCalls();
        BindProperty<&LineRenderer::GetPositionCount, &LineRenderer::SetPositionCount>(LINE, "positionCount");
        BindProperty<&LineRenderer::GetUseWorldSpace, &LineRenderer::SetUseWorldSpace>(LINE, "useWorldSpace");
        BindProperty<&LineRenderer::GetLoop, &LineRenderer::SetLoop>(LINE, "loop");
        BindInternalCall<&LineRenderer::Simplify>(LINE "::Simplify");

        BindProperty<&TrailRenderer::GetPositionCount>(TRAIL, "positionCount");
        BindProperty<&TrailRenderer::GetTime, &TrailRenderer::SetTime>(TRAIL, "time");
        BindProperty<&TrailRenderer::GetMinVertexDistance, &TrailRenderer::SetMinVertexDistance>(TRAIL,
                                                                                                 "minVertexDistance");
        BindProperty<&TrailRenderer::GetAutodestruct, &TrailRenderer::SetAutodestruct>(TRAIL, "autodestruct");
        BindProperty<&TrailRenderer::GetEmitting, &TrailRenderer::SetEmitting>(TRAIL, "emitting");
        BindInternalCall<&TrailRenderer::Clear>(TRAIL "::Clear");
        BindInternalCall(TRAIL "::GetVisiblePositions",
                         [](TrailRenderer& self, Required<std::span<Vector3f>, "positions"> positions)
                         { return self.GetVisiblePositions(positions); });
        BindInternalCall(TRAIL "::GetVisiblePositionsWithNativeContainer",
                         [](TrailRenderer& self, Vector3f* positions, int32_t count) {
                             return self.GetVisiblePositions({positions, size_t(std::max(count, 0))});
                         });
        BindInternalCall(TRAIL "::AddPosition_Injected",
                         [](TrailRenderer& self, const Vector3f& position) {
                             self.AddPositions({&position, 1});
                         });
        BindInternalCall(TRAIL "::AddPositions",
                         [](TrailRenderer& self, Required<std::span<const Vector3f>, "positions"> positions)
                         { self.AddPositions(positions); });
        BindInternalCall(TRAIL "::AddPositionsWithNativeContainer",
                         [](TrailRenderer& self, const Vector3f* positions, int32_t count) {
                             self.AddPositions({positions, size_t(std::max(count, 0))});
                         });
    });
} // namespace

#include "GameData/Canvas.h"

namespace GameData
{

StoredObject Canvas()
{
    constexpr int32_t kWorldSpace = 2;
    return {.classID = 223,
            .className = "Canvas",
            .fields = {Int("m_RenderMode", kWorldSpace), Reference("m_Camera", "Camera", {}),
                       Float("m_PlaneDistance", 100), Bool("m_PixelPerfect", false), Bool("m_ReceivesEvents", true),
                       Bool("m_OverrideSorting", false), Bool("m_OverridePixelPerfect", false),
                       Float("m_SortingBucketNormalizedSize", 0), Bool("m_VertexColorAlwaysGammaSpace", false).Align(),
                       Int("m_AdditionalShaderChannelsFlag", 0), Int("m_UpdateRectTransformForStandalone", 0).Align(),
                       Int("m_SortingLayerID", 0, 0x800001), SInt16("m_SortingOrder", 0, 1),
                       SInt8("m_TargetDisplay", 0, 1)},
            .version = 3};
}

StoredObject CanvasGroup()
{
    return {.classID = 225,
            .className = "CanvasGroup",
            .fields = {Float("m_Alpha", 1), Bool("m_Interactable", true), Bool("m_BlocksRaycasts", true),
                       Bool("m_IgnoreParentGroups", false).Align()}};
}

StoredObject CanvasRenderer()
{
    return {.classID = 222, .className = "CanvasRenderer", .fields = {Bool("m_CullTransparentMesh", true, 0x800000)}};
}

} // namespace GameData

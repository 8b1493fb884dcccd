/*
 * Builds components and the render settings as stored objects filled with default values, which
 * callers can then change by field name. Most functions return just the fields of the class
 * itself; AsComponent() and AsBehaviour() put those that tie a component to its game object in
 * front, and AddComponent() and AddBehaviour() call them. The renderers share the list from
 * RendererFields() and append their own fields to it. Fields are listed in stored order, and
 * Align() marks where padding follows, so a new field has to go in its exact place.
 */
#include "GameData/SceneComponents.h"

#include "GameData/EngineValues.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <map>

namespace GameData
{

// All 32 bits are set, so no layer is left out. Camera, light and reflection probe share this
// field.
static Field CullingMask()
{
    return Struct("m_CullingMask", "BitField", {UInt("m_Bits", ~0U, 0x400001)}).Version(2);
}

// Lacks "m_GameObject" and "m_Enabled", which AddBehaviour() supplies. Runs of bools are padded
// once, at their end: the five from "m_HDR" to "m_OcclusionCulling" take 5 bytes and 3 of padding,
// so an Align() on one in the middle would shift all that follows.
StoredObject Camera()
{
    return {.classID = 20,
            .className = "Camera",
            .fields = {UInt("m_ClearFlags", 1),
                       Color("m_BackGroundColor", {49 / 255.0F, 77 / 255.0F, 121 / 255.0F, 0}),
                       Int("m_projectionMatrixMode", 1),
                       Int("m_GateFitMode", 2).Align(),
                       Int("m_Iso", 200),
                       Float("m_ShutterSpeed", 0.005F),
                       Float("m_Aperture", 16),
                       Float("m_FocusDistance", 10),
                       Float("m_FocalLength", 50, 0x800000),
                       Int("m_BladeCount", 5),
                       Vector2("m_Curvature", {2, 11}),
                       Float("m_BarrelClipping", 0.25F),
                       Float("m_Anamorphism", 0),
                       Vector2("m_SensorSize", {36, 24}),
                       Vector2("m_LensShift", {0, 0}),
                       Rect("m_NormalizedViewPortRect", {0, 0, 1, 1}),
                       Float("near clip plane", 0.3F),
                       Float("far clip plane", 1000),
                       Float("field of view", 60, 0x800000),
                       Bool("orthographic", false).Align(),
                       Float("orthographic size", 5),
                       Float("m_Depth", 0),
                       CullingMask(),
                       Int("m_RenderingPath", -1, 0x800000),
                       Reference("m_TargetTexture", "RenderTexture", {}),
                       Int("m_TargetDisplay", 0, 0x800000),
                       Int("m_TargetEye", 3),
                       Bool("m_HDR", true),
                       Bool("m_AllowMSAA", true),
                       Bool("m_AllowDynamicResolution", false, 0x800000),
                       Bool("m_ForceIntoRT", false),
                       Bool("m_OcclusionCulling", true).Align(),
                       Float("m_StereoConvergence", 10),
                       Float("m_StereoSeparation", 0.022F)},
            .version = 2};
}

// Starts from the default camera and changes two fields, so the perspective ones such as "field of
// view" keep their values. The size is half the height of the view: 5 shows 10 units from bottom
// to top.
StoredObject OrthographicCamera(float size)
{
    StoredObject camera = Camera();
    camera["orthographic"] = true;
    camera["orthographic size"] = size;
    return camera;
}

// To be added with AddBehaviour(). Several values are stored beside a flag that is off, such as
// "m_ColorTemperature" and "m_BoundingSphereOverride"; a caller that sets one has to set its
// "m_Use..." flag as well.
StoredObject Light()
{
    // The matrix is the identity, and the flag behind it is off.
    const Field shadows =
        Struct("m_Shadows", "ShadowSettings",
               {Int("m_Type", 0), Int("m_Resolution", -1), Int("m_CustomResolution", -1), Float("m_Strength", 1),
                Float("m_Bias", 0.05F), Float("m_NormalBias", 0.4F), Float("m_NearPlane", 0.2F),
                Matrix4x4("m_CullingMatrixOverride", {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}),
                Bool("m_UseCullingMatrixOverride", false).Align()});
    // Describes a light without baked data: both indices are -1 and "isBaked" is false.
    const Field baking = Struct("m_BakingOutput", "LightBakingOutput",
                                {Int("probeOcclusionLightIndex", -1), Int("occlusionMaskChannel", -1),
                                 Struct("lightmapBakeMode", "LightmapBakeMode",
                                        {Int("lightmapBakeType", 4), Int("mixedLightingMode", 2)}),
                                 Bool("isBaked", false).Align()})
                             .Version(2);
    return {.classID = 108,
            .className = "Light",
            .fields = {Int("m_Type", 2),
                       Int("m_Shape", 0),
                       Color("m_Color", {1, 1, 1, 1}),
                       Float("m_Intensity", 1),
                       Float("m_Range", 10),
                       Float("m_SpotAngle", 30),
                       Float("m_InnerSpotAngle", 21.80208F),
                       Float("m_CookieSize", 10),
                       shadows,
                       Reference("m_Cookie", "Texture", {}),
                       Bool("m_DrawHalo", false).Align(),
                       baking,
                       Reference("m_Flare", "Flare", {}),
                       Int("m_RenderMode", 0),
                       CullingMask(),
                       UInt("m_RenderingLayerMask", 1),
                       Int("m_Lightmapping", 4),
                       Int("m_LightShadowCasterMode", 0),
                       Vector2("m_AreaSize", {1, 1}, 0x200000),
                       Float("m_BounceIntensity", 1),
                       Float("m_ColorTemperature", 6570),
                       Bool("m_UseColorTemperature", false).Align(),
                       Vector4("m_BoundingSphereOverride", {0, 0, 0, 0}),
                       Bool("m_UseBoundingSphereOverride", false),
                       Bool("m_UseViewFrustumForShadowCasterCull", true).Align()},
            .version = 10};
}

// To be added with AddBehaviour(). The four bools and the 16-bit "m_Importance" make 6 bytes, and
// the Align() behind them fills up to 8 before the texture references. Both textures are null
// until a caller sets them.
StoredObject ReflectionProbe()
{
    return {.classID = 215,
            .className = "ReflectionProbe",
            .fields = {Int("m_Type", 0, 0x800000),
                       Int("m_Mode", 0, 0x800000),
                       Int("m_RefreshMode", 0, 0x800000),
                       Int("m_TimeSlicingMode", 0, 0x800000),
                       Int("m_Resolution", 128),
                       Int("m_UpdateFrequency", 0, 0x800000),
                       Vector3("m_BoxSize", {10, 10, 10}),
                       Vector3("m_BoxOffset", {0, 0, 0}),
                       Float("m_NearClip", 0.3F),
                       Float("m_FarClip", 1000),
                       Float("m_ShadowDistance", 100),
                       UInt("m_ClearFlags", 1),
                       Color("m_BackGroundColor", {0, 0, 0, 0}),
                       CullingMask(),
                       Float("m_IntensityMultiplier", 1),
                       Float("m_BlendDistance", 1),
                       Bool("m_HDR", true),
                       Bool("m_BoxProjection", false),
                       Bool("m_RenderDynamicObjects", false),
                       Bool("m_UseOcclusionCulling", true),
                       SInt16("m_Importance", 1).Align(),
                       Reference("m_CustomBakedTexture", "Texture", {}),
                       Reference("m_BakedTexture", "Texture", {})},
            .version = 2};
}

StoredObject LightProbeProxyVolume()
{
    // An infinite size sets no limit to the box on any axis; a caller that wants a box of its own
    // has to replace it.
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    return {.classID = 259,
            .className = "LightProbeProxyVolume",
            .fields = {Int("m_BoundingBoxMode", 0, 0x800000), UInt("m_ResolutionX", 2), UInt("m_ResolutionY", 2),
                       UInt("m_ResolutionZ", 2), Float("m_ResolutionProbesPerUnit", 0.25F),
                       Vector3("m_BoundingBoxSize", {kInfinity, kInfinity, kInfinity}),
                       Vector3("m_BoundingBoxOrigin", {0, 0, 0}), Int("m_ResolutionMode", 0, 0x800000),
                       Int("m_ProbePositionMode", 0, 0x800000), Int("m_RefreshMode", 0, 0x800000),
                       Int("m_QualityMode", 1, 0x800000), Int("m_DataFormat", 1, 0x800000)}};
}

// Holds nothing but the mesh. A MeshRenderer on the same game object draws it, so both have to be
// added to one owner, each with AddComponent().
StoredObject MeshFilter(ObjectRef mesh)
{
    return {.classID = 33, .className = "MeshFilter", .fields = {Reference("m_Mesh", "Mesh", mesh)}};
}

// The materials go by position: the first is for the mesh's first submesh, and so on. As
// RendererFields() starts with "m_Enabled", this goes to AddComponent(); AddBehaviour() refuses
// it.
StoredObject MeshRenderer(const std::vector<ObjectRef>& materials)
{
    StoredObject renderer = {.classID = 23, .className = "MeshRenderer", .fields = RendererFields(materials)};
    // These two fields belong to this class alone and have to follow the shared ones.
    renderer.fields.push_back(Reference("m_AdditionalVertexStreams", "Mesh", {}, 1));
    renderer.fields.push_back(Reference("m_EnlightenVertexStream", "Mesh", {}, 1));
    return renderer;
}

/// Sprites throw no shadows, and none falls on them.
static StoredObject SpriteComponent(int32_t classID, std::string className, ObjectRef material,
                                    std::vector<Field> fields)
{
    StoredObject renderer = {
        .classID = classID, .className = std::move(className), .fields = RendererFields({material})};
    // Looked up by name, so this keeps working when fields are added to RendererFields() or moved
    // within it.
    for (Field& field : renderer.fields)
        if (field.name == "m_CastShadows" || field.name == "m_ReceiveShadows")
            field = 0;
    // The fields of the class itself come behind the shared ones. They are moved, which is fine as
    // the parameter is this function's own copy.
    std::move(fields.begin(), fields.end(), std::back_inserter(renderer.fields));
    return renderer;
}

// The bones and the root bone are left empty, because they are transforms of the scene; a caller
// fills them in by name after adding the skeleton. The box is empty too, and "m_DirtyAABB" is set
// along with it.
StoredObject SkinnedMeshRenderer(ObjectRef mesh, const std::vector<ObjectRef>& materials)
{
    std::vector<Field> fields = RendererFields(materials);
    // The list is a temporary that lives until the loop ends, so its fields can be moved out one
    // by one. The lambda for the blend shape weights is given although there are no weights: it
    // describes what an element looks like.
    for (Field& field : std::vector{Int("m_Quality", 0, 0x800000), Bool("m_UpdateWhenOffscreen", false),
                                    Bool("m_SkinnedMotionVectors", true).Align(), Reference("m_Mesh", "Mesh", mesh),
                                    References("m_Bones", "Transform", {}, 1).Align(),
                                    Vector("m_BlendShapeWeights", std::vector<float>(),
                                           [](float weight) { return Float("data", weight); }),
                                    Reference("m_RootBone", "Transform", {}), Bounds("m_AABB", {0, 0, 0}, {0, 0, 0}),
                                    Bool("m_DirtyAABB", true, 1).Align()})
        fields.push_back(std::move(field));
    StoredObject renderer = {
        .classID = 137, .className = "SkinnedMeshRenderer", .fields = std::move(fields), .version = 2};
    // RendererFields() stores 0 here for the other renderers. Setting it by name replaces that
    // value without touching the shared list.
    renderer["m_RayTracingMode"] = 3;
    return renderer;
}

// White leaves the sprite's own colours as they are. "m_WasSpriteAssigned" is true even if the
// sprite's reference is null. The two flip flags share one padding, so the Align() belongs to the
// second.
StoredObject SpriteRenderer(ObjectRef sprite, ObjectRef material)
{
    return SpriteComponent(212, "SpriteRenderer", material,
                           {Reference("m_Sprite", "Sprite", sprite), Color("m_Color", {1, 1, 1, 1}).Align(),
                            Bool("m_FlipX", false), Bool("m_FlipY", false).Align(), Int("m_DrawMode", 0),
                            Vector2("m_Size", {1, 1}, 0x200000), Float("m_AdaptiveModeThreshold", 0.5F),
                            Int("m_SpriteTileMode", 0), Bool("m_WasSpriteAssigned", true, 0x800001).Align(),
                            Int("m_MaskInteraction", 0), Int("m_SpriteSortPoint", 0, 0x800000)});
}

// The front and back limits have no effect while "m_IsCustomRangeActive" is false, so a caller
// that sets them has to switch it on as well. The four 16-bit limits fill 8 bytes and need no
// padding; the bool behind them does.
StoredObject SpriteMask(ObjectRef sprite, ObjectRef material)
{
    return SpriteComponent(331, "SpriteMask", material,
                           {Reference("m_Sprite", "Sprite", sprite), Float("m_MaskAlphaCutoff", 0.2F),
                            Int("m_FrontSortingLayerID", 0, 0x800001), Int("m_BackSortingLayerID", 0, 0x800001),
                            SInt16("m_FrontSortingLayer", 0, 1), SInt16("m_BackSortingLayer", 0, 1),
                            SInt16("m_FrontSortingOrder", 0, 1), SInt16("m_BackSortingOrder", 0, 1),
                            Bool("m_IsCustomRangeActive", false, 0x800000).Align(),
                            Int("m_SpriteSortPoint", 0, 0x800000).Align()});
}

// Not a renderer, so it comes without "m_Enabled" and is added with AddBehaviour(). Two 16-bit
// fields and a bool make 5 bytes, which the Align() at the end fills up to 8.
StoredObject SortingGroup()
{
    return {.classID = 210,
            .className = "SortingGroup",
            .fields = {Int("m_SortingLayerID", 0, 0x800001), SInt16("m_SortingLayer", 0, 1),
                       SInt16("m_SortingOrder", 0, 1), Bool("m_SortAtRoot", false, 1).Align()}};
}

// Mind the order: the controller is the first parameter, but the avatar is the first field. Both
// are plain references, so the compiler wouldn't notice if they were swapped. The bools form two
// runs, of three and of four, and each ends with its own Align().
StoredObject Animator(ObjectRef controller, ObjectRef avatar)
{
    return {.classID = 95,
            .className = "Animator",
            .fields = {Reference("m_Avatar", "Avatar", avatar),
                       Reference("m_Controller", "RuntimeAnimatorController", controller), Int("m_CullingMode", 0),
                       Int("m_UpdateMode", 0), Bool("m_ApplyRootMotion", false),
                       Bool("m_LinearVelocityBlending", false), Bool("m_StabilizeFeet", false).Align(),
                       Bool("m_HasTransformHierarchy", true), Bool("m_AllowConstantClipSamplingOptimization", true),
                       Bool("m_KeepAnimatorStateOnDisable", false),
                       Bool("m_WriteDefaultValuesOnDisable", false).Align()},
            .version = 5};
}

StoredObject PlayableDirector(ObjectRef asset)
{
    // Makes a null reference to an object of any class, under the name that the place calls for.
    const auto object = [](const char* name) { return Reference(name, "Object", {}); };
    // A pattern for the elements of "m_SceneBindings". The list itself is empty, but its layout
    // has to be described all the same.
    const Field binding = Struct("data", "DirectorGenericBinding", {object("key"), object("value")});
    // An empty map, there for its layout: a string as the key and a reference as the value. The
    // second lambda ignores its argument, which is enough as long as the map has no entries; real
    // entries would need it passed on.
    const Field references = Map(
        "m_References", std::map<std::string, ObjectRef>(),
        [](const std::string& name) { return String("first", name); }, [&](ObjectRef) { return object("second"); });
    return {.classID = 320,
            .className = "PlayableDirector",
            .fields = {Reference("m_PlayableAsset", "Object", asset), Int("m_InitialState", 1), Int("m_WrapMode", 2),
                       Int("m_DirectorUpdateMode", 1), Double("m_InitialTime", 0),
                       Sequence("m_SceneBindings", "vector", binding, {}),
                       Struct("m_ExposedReferences", "ExposedReferenceTable", {references}).Align()},
            .version = 3};
}

// The fields that all renderers here begin with. The first ten take one byte each, so the padding
// behind "m_RayTraceProcedural" fills 10 bytes up to 12; adding one to the run means keeping the
// Align() on the last. The lightmap indices have to stay unsigned, since 0xFFFF doesn't fit a
// signed 16-bit field. Tiling and offset share one vector: {1, 1, 0, 0} is a scale of 1 and no
// shift.
std::vector<Field> RendererFields(const std::vector<ObjectRef>& materials)
{
    return {Bool("m_Enabled", true, 1),
            UInt8("m_CastShadows", 1),
            UInt8("m_ReceiveShadows", 1, 0x100),
            UInt8("m_DynamicOccludee", 1, 0x100),
            UInt8("m_StaticShadowCaster", 0, 0x800100),
            UInt8("m_MotionVectors", 1),
            UInt8("m_LightProbeUsage", 1),
            UInt8("m_ReflectionProbeUsage", 1),
            UInt8("m_RayTracingMode", 0),
            UInt8("m_RayTraceProcedural", 0, 0x100).Align(),
            UInt("m_RenderingLayerMask", 1),
            Int("m_RendererPriority", 0),
            UInt16("m_LightmapIndex", 0xFFFF, 0x800001),
            UInt16("m_LightmapIndexDynamic", 0xFFFF, 0x800001),
            Vector4("m_LightmapTilingOffset", {1, 1, 0, 0}, 0x800001),
            Vector4("m_LightmapTilingOffsetDynamic", {1, 1, 0, 0}, 0x800001),
            References("m_Materials", "Material", materials, 0x20),
            Struct("m_StaticBatchInfo", "StaticBatchInfo", {UInt16("firstSubMesh", 0), UInt16("subMeshCount", 0)}, 1),
            Reference("m_StaticBatchRoot", "Transform", {}, 1),
            Reference("m_ProbeAnchor", "Transform", {}),
            Reference("m_LightProbeVolumeOverride", "GameObject", {}).Align(),
            Int("m_SortingLayerID", 0, 0x800001),
            SInt16("m_SortingLayer", 0, 1),
            SInt16("m_SortingOrder", 0, 1).Align()};
}

// These settings belong to the scene and not to a game object, so the object is complete as
// returned and takes neither "m_GameObject" nor "m_Enabled". The fog's colour, density and
// distances are stored even though "m_Fog" is off, and take effect once a caller switches it on.
StoredObject RenderSettings()
{
    return {.classID = 104,
            .className = "RenderSettings",
            .fields = {Bool("m_Fog", false).Align(),
                       Color("m_FogColor", {0.5F, 0.5F, 0.5F, 1}),
                       Int("m_FogMode", 3),
                       Float("m_FogDensity", 0.01F),
                       Float("m_LinearFogStart", 0),
                       Float("m_LinearFogEnd", 300),
                       Color("m_AmbientSkyColor", {0.212F, 0.227F, 0.259F, 1}),
                       Color("m_AmbientEquatorColor", {0.114F, 0.125F, 0.133F, 1}),
                       Color("m_AmbientGroundColor", {0.047F, 0.043F, 0.035F, 1}),
                       Float("m_AmbientIntensity", 1),
                       Int("m_AmbientMode", 0).Align(),
                       Color("m_SubtractiveShadowColor", {0.42F, 0.478F, 0.627F, 1}),
                       Reference("m_SkyboxMaterial", "Material", {}),
                       Float("m_HaloStrength", 0.5F),
                       Float("m_FlareStrength", 1),
                       Float("m_FlareFadeSpeed", 3),
                       Reference("m_HaloTexture", "Texture2D", {}),
                       Reference("m_SpotCookie", "Texture2D", {}),
                       Int("m_DefaultReflectionMode", 0),
                       Int("m_DefaultReflectionResolution", 128),
                       Int("m_ReflectionBounces", 1),
                       Float("m_ReflectionIntensity", 1),
                       Reference("m_CustomReflection", "Texture", {}),
                       SphericalHarmonics("m_AmbientProbe", {}),
                       Reference("m_GeneratedSkyboxReflection", "Cubemap", {}),
                       Reference("m_Sun", "Light", {}),
                       Color("m_IndirectSpecularColor", {0, 0, 0, 1}),
                       Bool("m_UseRadianceAmbientProbe", false)},
            .version = 9};
}

// Puts the owner in front of all other fields, where a component's layout wants it. The owner may
// be a null reference, as for script assets. Applying this twice to an object would give it two
// "m_GameObject" fields.
StoredObject AsComponent(StoredObject component, ObjectRef owner)
{
    component.fields.insert(component.fields.begin(), Reference("m_GameObject", "GameObject", owner, 0x41));
    return component;
}

StoredObject AsBehaviour(StoredObject behaviour, ObjectRef owner, bool isEnabled)
{
    // Goes in first because AsComponent() then inserts in front of it, which gives "m_GameObject",
    // "m_Enabled" and then the behaviour's own fields. The flag is one byte, 1 or 0, and is padded
    // so that the next field starts aligned.
    behaviour.fields.insert(behaviour.fields.begin(), UInt8("m_Enabled", isEnabled, 0x101).Align());
    return AsComponent(std::move(behaviour), owner);
}

} // namespace GameData

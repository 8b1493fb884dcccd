/*
 * Makes an enum and a table of names from one macro list, so that a keyword's number and its name
 * cannot drift apart. The first argument of an entry becomes part of the enumerator, the second is
 * the text by which shaders know the keyword. The constructor of GlobalKeywordSpace adds the names
 * in the order of the table, and they get the numbers of the enum only because of that. So the
 * names must differ from each other, and an entry put in the middle renumbers those after it.
 */
#pragma once

#include "Runtime/Core/StringRef.h"

// The keywords that the engine itself turns on and off. They are the first in the GlobalKeywordSpace, where each has
// its number from here.

// clang-format off
#define ENGINE_BUILTIN_KEYWORDS(KEYWORD) \
    KEYWORD(Spot, "SPOT") \
    KEYWORD(Directional, "DIRECTIONAL") \
    KEYWORD(DirectionalCookie, "DIRECTIONAL_COOKIE") \
    KEYWORD(Point, "POINT") \
    KEYWORD(PointCookie, "POINT_COOKIE") \
    KEYWORD(ShadowsDepth, "SHADOWS_DEPTH") \
    KEYWORD(ShadowsScreen, "SHADOWS_SCREEN") \
    KEYWORD(ShadowsCube, "SHADOWS_CUBE") \
    KEYWORD(ShadowsSoft, "SHADOWS_SOFT") \
    KEYWORD(ShadowsSplitSpheres, "SHADOWS_SPLIT_SPHERES") \
    KEYWORD(ShadowsSingleCascade, "SHADOWS_SINGLE_CASCADE") \
    KEYWORD(LightmapOn, "LIGHTMAP_ON") \
    KEYWORD(DirLightmapCombined, "DIRLIGHTMAP_COMBINED") \
    KEYWORD(DynamicLightmapOn, "DYNAMICLIGHTMAP_ON") \
    KEYWORD(LightmapShadowMixing, "LIGHTMAP_SHADOW_MIXING") \
    KEYWORD(ShadowsShadowmask, "SHADOWS_SHADOWMASK") \
    KEYWORD(LightProbeSH, "LIGHTPROBE_SH") \
    KEYWORD(FogLinear, "FOG_LINEAR") \
    KEYWORD(FogExp, "FOG_EXP") \
    KEYWORD(FogExp2, "FOG_EXP2") \
    KEYWORD(Emission, "_EMISSION") \
    KEYWORD(VertexLightOn, "VERTEXLIGHT_ON") \
    KEYWORD(SoftParticlesOn, "SOFTPARTICLES_ON") \
    KEYWORD(HDROn, "QUARN_HDR_ON") \
    KEYWORD(LodFadeCrossfade, "LOD_FADE_CROSSFADE") \
    KEYWORD(InstancingOn, "INSTANCING_ON") \
    KEYWORD(ProceduralInstancingOn, "PROCEDURAL_INSTANCING_ON") \
    KEYWORD(WeldInstancingOn, "WELD_INSTANCING_ON") \
    KEYWORD(SinglePassStereo, "QUARN_SINGLE_PASS_STEREO") \
    KEYWORD(ETC1ExternalAlpha, "ETC1_EXTERNAL_ALPHA") \
    KEYWORD(StereoInstancingOn, "STEREO_INSTANCING_ON") \
    KEYWORD(StereoMultiviewOn, "STEREO_MULTIVIEW_ON") \
    KEYWORD(StereoCubemapRenderOn, "STEREO_CUBEMAP_RENDER_ON") \
    KEYWORD(EditorVisualization, "EDITOR_VISUALIZATION") \
    KEYWORD(GeomTypeLeaf, "GEOM_TYPE_LEAF") \
    KEYWORD(GeomTypeFrond, "GEOM_TYPE_FROND") \
    KEYWORD(GeomTypeBranchDetail, "GEOM_TYPE_BRANCH_DETAIL") \
    KEYWORD(GeomTypeBranch, "GEOM_TYPE_BRANCH") \
    KEYWORD(GeomTypeMesh, "GEOM_TYPE_MESH") \
    KEYWORD(EffectBump, "EFFECT_BUMP") \
    KEYWORD(EffectHueVariation, "EFFECT_HUE_VARIATION") \
    KEYWORD(EffectBillboard, "EFFECT_BILLBOARD") \
    KEYWORD(EffectExtraTex, "EFFECT_EXTRA_TEX") \
    KEYWORD(EffectSubsurface, "EFFECT_SUBSURFACE") \
    KEYWORD(WindQualityNone, "_WINDQUALITY_NONE") \
    KEYWORD(WindQualityFastest, "_WINDQUALITY_FASTEST") \
    KEYWORD(WindQualityFast, "_WINDQUALITY_FAST") \
    KEYWORD(WindQualityBetter, "_WINDQUALITY_BETTER") \
    KEYWORD(WindQualityBest, "_WINDQUALITY_BEST") \
    KEYWORD(WindQualityPalm, "_WINDQUALITY_PALM") \
    KEYWORD(BillboardFaceCameraPos, "BILLBOARD_FACE_CAMERA_POS")
// clang-format on

enum BuiltinKeyword : uint32_t
{
// The first entry becomes kBuiltinKeywordSpot = 0, the next kBuiltinKeywordDirectional = 1, and so
// on. The count stands behind the last one, and is no keyword.
#define KEYWORD(id, name) kBuiltinKeyword##id,
    ENGINE_BUILTIN_KEYWORDS(KEYWORD)
#undef KEYWORD
        kBuiltinKeywordCount
};
// Breaks the build when an entry is added or removed, or moves from one side of InstancingOn to
// the other. Two entries that change places on the same side go unnoticed.
static_assert(kBuiltinKeywordInstancingOn == 25 && kBuiltinKeywordCount == 51);

inline constexpr core::string_ref kBuiltinKeywordNames[] = {
#define KEYWORD(id, name) name,
    ENGINE_BUILTIN_KEYWORDS(KEYWORD)
#undef KEYWORD
};

// The keyword must be below kBuiltinKeywordCount, since nothing checks the index.
inline core::string_ref GetBuiltinKeywordName(BuiltinKeyword keyword)
{
    return kBuiltinKeywordNames[keyword];
}

/*
 * Works out what the current OpenGL context can do and records it in GraphicsCaps and in the
 * shared GetGLCaps() object. DetectGLCapabilities drives a short-lived Detector: Identify first
 * settles the level, the version and the GPU family, and DetectAll then runs one Detect method per
 * topic. Later steps read flags that earlier ones stored, so the order of calls matters. Most
 * features are decided by the level first, then by extensions, then by exceptions for particular
 * GPUs. The format usage table is built last, from the finished capabilities.
 */
#include "Platform/OpenGL/GLCapabilities.h"

#include "Host/SystemInformation.h"
#include "Platform/OpenGL/GLApi.h"
#include "Platform/OpenGL/GLExtensions.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/System/SystemInfo.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <string>

// Appends to names and does not clear it. The views point into strings owned by the GL driver, so
// nothing is copied and they must not be used after the context is gone.
void QueryGLExtensionNames(const GLFunctions& gl, uint32_t level, dynamic_array<std::string_view>& names)
{
    // With this argument the list stays as the caller passed it, as if the driver had reported
    // nothing.
    if (HasCommandLineArgument("no-extensions"))
        return;
    // glGetString returns null on failure, and building a string_view from null is undefined, so a
    // failure becomes an empty view. The extension loop below then simply does not run.
    const auto getString = [&](GLenum name)
    {
        const GLubyte* text = gl.glGetString(name);
        return text ? std::string_view(reinterpret_cast<const char*>(text)) : std::string_view();
    };
    // Adreno 3xx gives wrong answers to the newer question.
    if (level == kGfxLevelES2 || (IsESLevel(level) && getString(GL_RENDERER).starts_with("Adreno (TM) 3")))
    {
        // ES 2 has no glGetStringi, so all names come in one string separated by spaces. For "GL_A
        // GL_B" the first pass finds the space at 4, stores "GL_A" and removes 5 characters; the
        // second finds no space and takes the remaining 4.
        std::string_view text = getString(GL_EXTENSIONS);
        while (!text.empty())
        {
            // find returns npos for the last name, which min turns into the length of the rest.
            const size_t length = std::min(text.find(' '), text.size());
            // Two spaces in a row or a leading space give a length of 0, which must not become an
            // empty name.
            if (length > 0)
                names.push_back(text.substr(0, length));
            // Skips the name and its space. After the last name there is no space, and removing
            // more than the view holds would be undefined, hence the limit.
            text.remove_prefix(std::min(length + 1, text.size()));
        }
        return;
    }
    // Stays 0 if the query fails, so the loop adds nothing. Core profiles no longer accept
    // GL_EXTENSIONS in glGetString, so names are fetched one by one here.
    GLint count = 0;
    gl.glGetIntegerv(GL_NUM_EXTENSIONS, &count);
    for (GLint i = 0; i < count; ++i)
        if (const GLubyte* name = gl.glGetStringi(GL_EXTENSIONS, GLuint(i)))
            names.push_back(reinterpret_cast<const char*>(name));
}

namespace
{
// True if at least one of the extensions is there. This ignores "force-clamped"; use HasUnclamped
// where that argument should hide the extension.
template <class... Extensions>
bool Has(Extensions... extensions)
{
    return (HasGLExtension(extensions) || ...);
}

bool Contains(const core::string& text, const char* part)
{
    return text.find(part) != core::string::npos;
}

// Holds only references, so the functions and capabilities passed in must outlive it. The gl
// member is the object behind GetGLCaps(), not a copy, so results are visible there at once. The
// level and the flags derived from it mean nothing until Identify has run.
class Detector
{
public:
    Detector(const GLFunctions& functions, GraphicsCaps& capabilities)
        : api(functions), caps(capabilities), gl(GetGLCaps())
    {
    }

    // Must be called before DetectAll. The argument goes in as the wanted level and comes out as
    // the one the context can really give.
    void Identify(uint32_t& requestedLevel);
    void DetectAll(const dynamic_array<std::string_view>& extensions);

private:
    /// For features that only the level decides about when "force-clamped" is set.
    template <class... Extensions>
    bool HasUnclamped(Extensions... extensions) const
    {
        return !gl.isForceClamped && Has(extensions...);
    }
    // Relies on the ES levels being declared in ascending order without core levels between them.
    // ES 2 and the desktop levels give false.
    bool IsES3() const { return level >= kGfxLevelES3 && level <= kGfxLevelES32; }
    // Works as a single comparison because the core levels are ordered after the ES ones, so an ES
    // level never reaches a core minimum.
    bool IsCore(uint32_t least) const { return level >= least; } ///< of the core levels
    // Also true on desktop levels, unlike IsES3. Use it for features that both ES 3 and the oldest
    // supported core level have.
    bool IsAtLeastES3() const { return level != kGfxLevelES2; }

    GLint Get(GLenum name) const
    {
        // GL leaves the output untouched when it rejects a name, so an unsupported query reads as
        // 0 instead of as garbage.
        GLint value = 0;
        api.glGetIntegerv(name, &value);
        return value;
    }
    // Negative answers become 0 before the cast, since -1 would otherwise turn into a huge
    // unsigned number and come out as the maximum. With a maximum of 24, answers of -1, 16 and 96
    // give 0, 16 and 24.
    uint32_t GetAtMost(GLenum name, uint32_t most) const { return std::min(uint32_t(std::max(Get(name), 0)), most); }
    core::string GetString(GLenum name) const
    {
        const GLubyte* text = api.glGetString(name);
        return core::string(text ? reinterpret_cast<const char*>(text) : "");
    }
    // Clears the bits as well as setting them, so a detection result overrides what Identify took
    // over from the level description. Several bits can be passed at once and share the same fate.
    void SetShaderCap(uint64_t bits, bool isThere)
    {
        caps.m_ShaderCaps = isThere ? caps.m_ShaderCaps | bits : caps.m_ShaderCaps & ~bits;
    }

    void ClampLevel(uint32_t& requestedLevel);
    void ReadVersion();
    void IdentifyGpu();
    void DetectDontCareHandling();
    void DetectShaderStages();
    void DetectCompute();
    void DetectDraws();
    void LogStart(const dynamic_array<std::string_view>& extensions) const;
    void DetectMultisampling();
    void DetectSRGB();
    void DetectTextures();
    void DetectTextureSizes();
    void DetectFramebuffers();
    void DetectVertexFormats();
    void DetectBuffers();
    void DetectUniformBuffers();
    void DetectBlending();
    void DetectQueries();
    void DetectWorkarounds();

    const GLFunctions& api;
    GraphicsCaps& caps;
    GraphicsCapsGLES& gl;
    uint32_t level = kGfxLevelNone;
    bool isES = false;
    bool isDesktop = false;
    bool canInvalidate = false; ///< framebuffers
};

// --- What it is ---

void Detector::ClampLevel(uint32_t& requestedLevel)
{
    // The highest level serves as "no limit": versions not handled below leave the request as it
    // is, such as ES 3.2.
    uint32_t limit = kGfxLevelCore45;
    const int32_t major = gl.majorVersion, minor = gl.minorVersion;
    if (IsCoreLevel(requestedLevel))
    {
        // Adding the minor version needs the 4.x levels to be consecutive. A request for
        // kGfxLevelCore45 on a 4.1 context gives kGfxLevelCore40 + 1, which is kGfxLevelCore41.
        if (major == 4)
            limit = uint32_t(kGfxLevelCore40 + minor);
        else if (major == 3)
            limit = minor < 3 ? kGfxLevelCore32 : kGfxLevelCore33;
    }
    else if (major == 2)
    {
        limit = kGfxLevelES2;
    }
    else if (major == 3)
    {
        // The extension pack is not a version of its own, so the minor version cannot confirm it
        // and the request is kept on any 3.x context.
        if (requestedLevel == kGfxLevelES31AEP)
            limit = kGfxLevelES31AEP;
        else if (minor <= 1)
            limit = minor == 0 ? kGfxLevelES3 : kGfxLevelES31;
    }
    // Only ever lowers the level. A request for ES 3 on an ES 3.1 context stays ES 3, although the
    // driver could do more.
    requestedLevel = std::min(requestedLevel, limit);
}

void Detector::Identify(uint32_t& requestedLevel)
{
    // ES 2 does not know GL_MAJOR_VERSION and GL_MINOR_VERSION, so 2.0 is assumed for it and the
    // driver is asked only for higher levels.
    gl.majorVersion = 2;
    gl.minorVersion = 0;
    if (requestedLevel != kGfxLevelES2)
    {
        gl.majorVersion = Get(GL_MAJOR_VERSION);
        gl.minorVersion = Get(GL_MINOR_VERSION);
    }
    ClampLevel(requestedLevel);
    // Everything below depends on the clamped level, so it is stored in all three places before
    // any flag or shader capability is derived from it.
    level = gl.level = caps.m_OpenGLLevel = requestedLevel;
    // Major and minor version as one number, so 4.1 becomes 41.
    caps.m_OpenGLVersion = uint32_t(gl.majorVersion * 10 + gl.minorVersion);
    isES = IsESLevel(level);
    isDesktop = IsCoreLevel(level);
    // A starting point taken from the level alone. The Detect methods later add or remove single
    // bits through SetShaderCap.
    caps.m_ShaderCaps = GetGLContextLevelDesc(level).shaderCaps;
    GetGpuVendorAndDeviceID(caps.m_VendorID, caps.m_RendererID);
    caps.m_RendererString = GetString(GL_RENDERER);
    caps.m_VendorString = GetString(GL_VENDOR);
    caps.m_DriverVersionString = GetString(GL_VERSION);
    // Has to be known before the first HasUnclamped call, which comes in the next statement.
    gl.isForceClamped = HasCommandLineArgument("force-clamped");
    // On ES 2 this takes an extension, while higher ES levels have it built in. It stays false on
    // desktop levels even if the extension exists.
    canInvalidate =
        isES && (level > kGfxLevelES2 || HasUnclamped(kGL_ARB_invalidate_subdata, kGL_EXT_discard_framebuffer));
    ReadVersion();
    IdentifyGpu();
}

// Splits the version string into three words and a rest. "OpenGL ES 3.2 build 1.13" gives
// "OpenGL", "ES", "3.2" and "build 1.13", so the ES version is 3 and the library string "build
// 1.13". "4.1 Mesa 22" leaves the last part empty, so the ES version is 0 and the library "n/a".
void Detector::ReadVersion()
{
    // "OpenGL ES 3.2 build 1.13", or on desktops "4.1 Mesa 22"
    std::string_view words[4];
    std::string_view text(caps.m_DriverVersionString.c_str(), caps.m_DriverVersionString.size());
    for (std::string_view& word : words)
    {
        // The fourth entry takes everything left, spaces included. The others end at the next
        // space, or at the end of the text, and stay empty once the text is used up.
        const size_t length = &word == &words[3] ? text.size() : std::min(text.find(' '), text.size());
        word = text.substr(0, length);
        text.remove_prefix(std::min(length + 1, text.size()));
    }
    caps.m_DriverLibraryString = "n/a";
    gl.driverGLESVersion = 0;
    if (words[0] == "OpenGL" && words[1] == "ES" && !words[2].empty())
    {
        // This is the driver's own version, which can be higher than the level in use: an ES 2
        // level on a "3.2" driver gives 3. The copy is needed because atoi wants a terminated
        // string, and it stops at the dot.
        gl.driverGLESVersion = uint32_t(atoi(std::string(words[2]).c_str()));
        if (!words[3].empty())
            caps.m_DriverLibraryString = core::string(words[3].data(), words[3].size());
    }
    // Makes the string begin with "OpenGL" on each platform: "4.1 Mesa 22" becomes "OpenGL 4.1
    // Mesa 22", while ES strings are kept.
    caps.m_FixedVersionString =
        words[0] == "OpenGL" ? caps.m_DriverVersionString : core::string("OpenGL ") + caps.m_DriverVersionString;
}

// Sorts the GPU into families by looking for parts of the renderer string, with upper and lower
// case as written. The flags are not exclusive. Later steps use them for exceptions, so a new
// match here can change many capabilities.
void Detector::IdentifyGpu()
{
    const core::string& renderer = caps.m_RendererString;
    std::string lowered(renderer.c_str(), renderer.size());
    // Only the search for "vega" ignores case. The lambda takes an unsigned char because tolower
    // is undefined for negative values, which bytes above 127 would give where char is signed.
    std::transform(lowered.begin(), lowered.end(), lowered.begin(), [](unsigned char c) { return char(tolower(c)); });

    gl.isVideoCore = Contains(renderer, "VideoCore");
    // Apple GPUs count as PowerVR, so each PowerVR choice below applies to them too.
    gl.isPowerVR = Contains(renderer, "PowerVR") || Contains(renderer, "Apple");
    gl.isMali = Contains(renderer, "Mali");
    gl.isAdreno = Contains(renderer, "Adreno");
    gl.isTegra = Contains(renderer, "Tegra");
    gl.isIntel = Contains(renderer, "Intel");
    gl.isNvidia = Contains(renderer, "NVIDIA");
    gl.isAMD = Contains(renderer, "AMD") || Contains(renderer, "ATI");
    gl.isVega = lowered.find("vega") != lowered.npos;
    // The only family recognised by the vendor string instead of the renderer string.
    gl.isVivante = Contains(caps.m_VendorString, "Vivante");
    gl.isLegacyES2 = IsLegacyES2Gpu(level, {renderer.c_str(), renderer.size()});
    gl.isMesaIntel = Contains(renderer, "Mesa DRI Intel");

    const bool isAdreno3 = Contains(renderer, "Adreno (TM) 3");
    // Adreno 3xx, 4xx and legacy ES 2 GPUs are kept out of hidden surface removal below. An
    // "Adreno (TM) 530" passes, an "Adreno (TM) 418" does not.
    const bool isOldAdreno = isAdreno3 || Contains(renderer, "Adreno (TM) 4") || gl.isLegacyES2;
    constexpr float kAdreno3EpsilonScale = 10.0F;
    caps.m_InfiniteProjectionEpsilonScale = isAdreno3 ? kAdreno3EpsilonScale : 1.0F;
    caps.m_IsTileBasedGPU = gl.isPowerVR || gl.isAdreno || gl.isMali || gl.isVivante;
    caps.m_HasHiddenSurfaceRemoval = gl.isPowerVR || (gl.isAdreno && !isOldAdreno);
    // Desktop levels get tier 2, legacy ES 2 GPUs tier 0 and all other ES devices tier 1.
    caps.m_ActiveTier = isDesktop ? 2 : gl.isLegacyES2 ? 0 : 1;
    caps.m_IsGLES = gl.isES = isES;
    gl.isDesktop = isDesktop;
}

// --- What it can do ---

void Detector::DetectAll(const dynamic_array<std::string_view>& extensions)
{
    caps.m_UVStartsAtBottom = true;
    caps.m_UsesReversedZBuffer = false;
    caps.m_MaxVSyncCount = 1;
    caps.m_UsesLoadStoreActions = canInvalidate;
    // Only ES 2 devices can lack this, and there Vivante and Tegra are ruled out.
    caps.m_HasDynamicUniformArrayIndexingInFragmentShaders = IsAtLeastES3() || (!gl.isVivante && !gl.isTegra);
    DetectDontCareHandling();
    gl.hasRenderToMips = IsAtLeastES3() || Has(kGL_OES_fbo_render_mipmap);
    caps.m_HasAsyncGPUReadback = IsAtLeastES3();
    caps.m_HasStereoBackBuffers = isDesktop && Get(GL_STEREO) == 1;
    gl.hasObjectLabels = Has(kGL_EXT_debug_label);
    gl.hasNonlinearDepth = HasUnclamped(kGL_NV_depth_nonlinear);
    gl.hasCoverageSample = HasUnclamped(kGL_NV_coverage_sample);
    DetectShaderStages();
    DetectCompute();
    DetectDraws();
    LogStart(extensions);
    DetectMultisampling();
    DetectSRGB();
    DetectTextures();
    DetectTextureSizes();
    DetectFramebuffers();
    DetectVertexFormats();
    DetectBuffers();
    DetectUniformBuffers();
    DetectBlending();
    DetectQueries();
    DetectWorkarounds();
}

/// The memory of the first graphics card, in MB.
float GetVideoMemory()
{
    // Also the answer when no adapter reports its memory. A reported 64 is raised to 128.
    constexpr int64_t kLeast = 128;
    for (const Host::DisplayAdapter& adapter : Host::SystemInformation::Get().GetDisplayAdapters())
    {
        const auto found = adapter.properties.find("VRAM,totalMB");
        // An adapter without the entry, or with a value of another type, is passed over and the
        // next one is tried, so the result may not come from the first adapter in the list.
        if (found != adapter.properties.end())
            if (const auto* megabytes = std::get_if<int64_t>(&found->second))
                return float(std::max(*megabytes, kLeast));
    }
    return float(kLeast);
}

/// Tile-based GPUs would load and store contents that nobody needs. Some are faster if these are cleared than if they
/// are invalidated.
void Detector::DetectDontCareHandling()
{
    const bool isMaliG = Contains(caps.m_RendererString, "Mali-G");
    // PowerVR always clears. Mali clears too, except for the Mali-G series when invalidating is
    // possible. The next line keeps the two ways exclusive: Mali-G or Adreno on ES 3 invalidates,
    // Mali-T clears, and a desktop GPU of another family does neither.
    gl.clearsDontCare = gl.isPowerVR || (gl.isMali && (!isMaliG || !canInvalidate));
    gl.invalidatesDontCare = canInvalidate && !gl.clearsDontCare;
    gl.hasInvalidateFramebuffer = canInvalidate;
    gl.invalidatesDefaultDepth = true;
}

void Detector::DetectShaderStages()
{
    // "force-clamped" hides the geometry extensions except at ES 3.1, where they still count. From
    // kGfxLevelES31AEP on, core levels included, the stage comes with the level.
    const bool mayHaveGeometry = level == kGfxLevelES31 || !gl.isForceClamped;
    SetShaderCap(kShaderCapsGeometry,
                 level >= kGfxLevelES31AEP || (mayHaveGeometry && Has(kGL_ARB_geometry_shader4, kGL_OES_geometry_shader,
                                                                      kGL_EXT_geometry_shader)));
    const bool mayHaveTessellation = (isES && level >= kGfxLevelES31) || !gl.isForceClamped;
    // The levels are listed singly because a plain minimum would let in kGfxLevelCore32 and
    // kGfxLevelCore33, which come after the ES levels but need the extension.
    SetShaderCap(kShaderCapsTessellationCompute | kShaderCapsTessellation,
                 level == kGfxLevelES31AEP || level == kGfxLevelES32 || IsCore(kGfxLevelCore40) ||
                     (mayHaveTessellation &&
                      Has(kGL_ARB_tessellation_shader, kGL_OES_tessellation_shader, kGL_EXT_tessellation_shader)));
    SetShaderCap(kShaderCapsFramebufferFetch, isES && Has(kGL_EXT_shader_framebuffer_fetch));

    caps.m_HasRenderTargetArrayIndexFromVertexShader =
        Has(kGL_NV_viewport_array2, kGL_AMD_vertex_shader_layer, kGL_ARB_shader_viewport_layer_array);
    SetShaderCap(kShaderCapsLayerFromVertexShader, caps.m_HasRenderTargetArrayIndexFromVertexShader);

    // Only ES 2 may lack high precision in fragment shaders. The driver then reports zero for both
    // range values and the precision, so one value other than zero proves support. If the function
    // is not loaded, support is assumed.
    gl.hasHighPrecisionFragment = true;
    if (level == kGfxLevelES2 && api.glGetShaderPrecisionFormat)
    {
        GLint range[2] = {}, precision = 0;
        api.glGetShaderPrecisionFormat(GL_FRAGMENT_SHADER, GL_HIGH_FLOAT, range, &precision);
        gl.hasHighPrecisionFragment = range[0] || range[1] || precision;
    }
    gl.hasShaderTextureLod = IsAtLeastES3() || Has(kGL_EXT_shader_texture_lod);
    // The disabling flag is read here but not set by this class, so it has to be in place before
    // detection starts.
    caps.m_HasExplicitUniformLocations = IsComputeLevel(level) && !gl.disablesUniformLocations;

    const auto addKind = [this](uint32_t kind) { gl.programKinds[gl.programKindCount++] = kind; };
    // Starting at zero keeps a repeated detection from appending to the old entries. One level
    // adds at most three kinds: core 4.3 gives 6, 7, 8 and ES 3.2 gives 4, 3, 2.
    gl.programKindCount = 0;
    if (isDesktop)
    {
        addKind(6);
        if (IsCore(kGfxLevelCore41))
            addKind(7);
        if (IsCore(kGfxLevelCore43))
            addKind(8);
    }
    else if (level == kGfxLevelES2)
    {
        addKind(5);
    }
    else
    {
        addKind(4);
        if (level >= kGfxLevelES31)
            addKind(3);
        if (level >= kGfxLevelES31AEP)
            addKind(2);
    }
    caps.m_SupportedProgramTypes.assign(gl.programKinds, gl.programKinds + gl.programKindCount);
}

void Detector::DetectCompute()
{
    const bool hasCompute = IsComputeLevel(level);
    SetShaderCap(kShaderCapsCompute, hasCompute);
    // Without compute these limits stay 0, which also switches off the random write bit at the
    // end.
    gl.maxShaderStorageBufferBindings = gl.maxAtomicCounterBufferBindings = 0;
    caps.m_MaxRandomWriteTargets = 0;
    std::fill(std::begin(caps.m_MaxComputeBufferInputs), std::end(caps.m_MaxComputeBufferInputs), 0);
    if (hasCompute)
    {
        constexpr uint32_t kMaxStorage = 24, kMaxCounters = 8, kMaxComputeInputs = 32;
        const uint32_t storage = GetAtMost(GL_MAX_SHADER_STORAGE_BUFFER_BINDINGS, kMaxStorage);
        gl.maxShaderStorageBufferBindings = storage;
        gl.maxAtomicCounterBufferBindings = GetAtMost(GL_MAX_ATOMIC_COUNTER_BUFFER_BINDINGS, kMaxCounters);
        // The smallest of three limits and the storage maximum wins. With 8 image units, 16
        // combined blocks and 24 bindings, the inner call gives 16 and the outer one 8.
        caps.m_MaxRandomWriteTargets =
            GetAtMost(GL_MAX_IMAGE_UNITS, GetAtMost(GL_MAX_COMBINED_SHADER_STORAGE_BLOCKS, storage));

        const bool hasTessellation = caps.HasShaderCapabilities(kShaderCapsTessellation);
        const bool hasGeometry = caps.HasShaderCapabilities(kShaderCapsGeometry);
        // The order of the entries is fixed: vertex, fragment, tessellation evaluation,
        // tessellation control, geometry, compute. The limits for optional stages are asked for
        // only if the stage exists, since GL may reject the names otherwise.
        uint32_t(&inputs)[6] = caps.m_MaxComputeBufferInputs;
        inputs[0] = GetAtMost(GL_MAX_VERTEX_SHADER_STORAGE_BLOCKS, storage);
        inputs[1] = GetAtMost(GL_MAX_FRAGMENT_SHADER_STORAGE_BLOCKS, storage);
        inputs[2] = hasTessellation ? GetAtMost(GL_MAX_TESS_EVALUATION_SHADER_STORAGE_BLOCKS, storage) : 0;
        inputs[3] = hasTessellation ? GetAtMost(GL_MAX_TESS_CONTROL_SHADER_STORAGE_BLOCKS, storage) : 0;
        inputs[4] = hasGeometry ? GetAtMost(GL_MAX_GEOMETRY_SHADER_STORAGE_BLOCKS, storage) : 0;
        inputs[5] = GetAtMost(GL_MAX_COMPUTE_SHADER_STORAGE_BLOCKS, std::min(storage, kMaxComputeInputs));

        caps.m_MaxComputeSharedMemory = uint32_t(Get(GL_MAX_COMPUTE_SHARED_MEMORY_SIZE));
        caps.m_MaxComputeWorkGroupSize = uint32_t(Get(GL_MAX_COMPUTE_WORK_GROUP_INVOCATIONS));
        uint32_t* const sizes[] = {&caps.m_MaxComputeWorkGroupSizeX, &caps.m_MaxComputeWorkGroupSizeY,
                                   &caps.m_MaxComputeWorkGroupSizeZ};
        for (GLuint axis = 0; axis < 3; ++axis)
        {
            GLint size = 0;
            // The group size has one limit per axis, which only the indexed query can return. The
            // limit on all invocations together is the separate value read above.
            api.glGetIntegeri_v(GL_MAX_COMPUTE_WORK_GROUP_SIZE, axis, &size);
            *sizes[axis] = uint32_t(size);
        }
        caps.m_ComputeSubGroupSize = Has(kGL_KHR_shader_subgroup) ? uint32_t(Get(GL_SUBGROUP_SIZE_KHR)) : 1;
    }
    // Comes after the limits because it depends on them: a compute level that reports no image
    // units still gets no random writes.
    SetShaderCap(kShaderCapsRandomWrite, caps.m_MaxRandomWriteTargets > 0);
    caps.m_HasGPUSkinning = caps.m_HasGPUBlendShapes = caps.m_HasComputeSkinningInputs = hasCompute;
}

void Detector::DetectDraws()
{
    gl.hasDrawIndirect = IsComputeLevel(level) || IsCore(kGfxLevelCore40) || HasUnclamped(kGL_ARB_draw_indirect);
    caps.m_HasIndirectArgumentsBuffer = gl.hasDrawIndirect;
    // The comparison also covers every core level, as drawing with a base vertex has been part of
    // core since 3.2.
    gl.hasDrawBaseVertex =
        level >= kGfxLevelES32 || HasUnclamped(kGL_EXT_draw_elements_base_vertex, kGL_OES_draw_elements_base_vertex,
                                               kGL_ARB_draw_elements_base_vertex);
    caps.m_Has32BitIndexBuffer = IsAtLeastES3() || HasUnclamped(kGL_OES_element_index_uint);
    gl.hasClipDistances = isDesktop || HasUnclamped(kGL_EXT_clip_cull_distance);
    gl.hasDepthClamp = isDesktop || HasUnclamped(kGL_ARB_depth_clamp);
    gl.hasPolygonMode = isDesktop;
    caps.m_HasConservativeRaster = Has(kGL_NV_conservative_raster);
}

void Detector::LogStart(const dynamic_array<std::string_view>& extensions) const
{
    PrintfConsole("Renderer: %s\n", caps.m_RendererString.c_str());
    PrintfConsole("Vendor:   %s\n", caps.m_VendorString.c_str());
    PrintfConsole("Version:  %s\n", caps.m_DriverVersionString.c_str());
    PrintfConsole("GLES:     %d\n", int(gl.driverGLESVersion));
    const core::string names = JoinWithSpaces(extensions);
    // The failure text appears for any empty list, so also when "no-extensions" kept
    // QueryGLExtensionNames from filling it.
    PrintConsoleLines(names.empty() ? "glGetString(GL_EXTENSIONS) - failure" : names.c_str());
}

void Detector::DetectMultisampling()
{
    const core::string& renderer = caps.m_RendererString;
    // Limited to three Intel models, and to systems from High Sierra on. The operating system is
    // asked last, only if the GPU matches.
    gl.disablesMSAA = gl.isIntel &&
                      (Contains(renderer, "6000") || Contains(renderer, "6100") || Contains(renderer, "6200")) &&
                      GetOperatingSystemVersionNumber() >= kMacHighSierra;

    // With these extensions the driver resolves the samples itself when rendering to an ordinary
    // texture, so no separate multisampled target is needed.
    const bool resolvesItself =
        HasUnclamped(kGL_EXT_multisampled_render_to_texture, kGL_IMG_multisampled_render_to_texture);
    bool hasMSAA = IsAtLeastES3() || resolvesItself ||
                   HasUnclamped(kGL_ARB_framebuffer_object, kGL_APPLE_framebuffer_multisample) ||
                   (HasUnclamped(kGL_NV_framebuffer_multisample) && Has(kGL_NV_framebuffer_blit));
    if (gl.disablesMSAA)
    {
        SubmitLogFormat(kWarning | kNoStackTrace, 0, "", 0, "MSAA support is disabled on High Sierra for this GPU");
        hasMSAA = false;
    }
    // The IMG extension has its own name for the sample limit.
    const GLenum samples = Has(kGL_IMG_multisampled_render_to_texture) ? GL_MAX_SAMPLES_IMG : GL_MAX_SAMPLES;
    gl.maxAASamples = hasMSAA || resolvesItself ? uint32_t(std::max(Get(samples), 0)) : 0;
    caps.m_HasMultiSampledRenderTextures = hasMSAA && gl.maxAASamples > 0;
    caps.m_HasMultiSampleAutoResolve = resolvesItself && gl.maxAASamples > 0;
    // Raised to 1 only after the two flags above have tested for more than 0. A driver answering 0
    // thus gets both flags false and a count of 1, meaning one sample per pixel.
    gl.maxAASamples = std::max(gl.maxAASamples, 1U);

    gl.hasMultisampledTextures = caps.m_HasMultiSampledTextures = level >= kGfxLevelES31;
    gl.hasMultisampledTextureStorage = IsComputeLevel(level);
    SetShaderCap(kShaderCapsMSAATexture, gl.hasMultisampledTextures);

    gl.hasMultiview = IsES3() && HasUnclamped(kGL_OVR_multiview);
    caps.m_HasMultiSampledMultiview = IsES3() && HasUnclamped(kGL_OVR_multiview_multisampled_render_to_texture);
    if (level >= kGfxLevelES31AEP || caps.m_HasMultiSampledMultiview)
        caps.m_HasMultiSampled2DArrayTextures = false;
    // The first match wins. Desktop uses side by side even if the layer can be set from the vertex
    // shader, and instancing is only the fallback for ES devices without multiview.
    caps.m_MultiviewKind = isDesktop                                          ? kSinglePassStereoSideBySide
                           : gl.hasMultiview                                  ? kSinglePassStereoMultiview
                           : caps.m_HasRenderTargetArrayIndexFromVertexShader ? kSinglePassStereoInstancing
                                                                              : kSinglePassStereoNone;
}

void Detector::DetectSRGB()
{
    // Core levels are not in the list because sRGB decode control never became part of core; they
    // need the extension.
    gl.hasSRGBDecode = level == kGfxLevelES31AEP || level == kGfxLevelES32 || HasUnclamped(kGL_EXT_texture_sRGB_decode);
    gl.hasSRGBWriteControl = isDesktop || Has(kGL_EXT_sRGB_write_control, kGL_ARB_framebuffer_sRGB);
    // On ES 2, EXT_sRGB alone is not enough: the NV formats or an Intel GPU are required as well.
    caps.m_SupportsLinearRendering = IsAtLeastES3() || (Has(kGL_EXT_sRGB) && (Has(kGL_NV_sRGB_formats) || gl.isIntel));
    caps.m_TiesSRGBWriteToTargets = true;
    caps.m_DisablesSRGBWriteInBlits = true;
}

void Detector::DetectTextures()
{
    const core::string& renderer = caps.m_RendererString;
    gl.hasTextureView =
        IsCore(kGfxLevelCore43) || HasUnclamped(kGL_ARB_texture_view, kGL_OES_texture_view, kGL_EXT_texture_view);
    gl.hasBaseLevel = gl.isAtLeastES3 = gl.hasClearBuffer = IsAtLeastES3();
    caps.m_HasMipMaxLevel = IsAtLeastES3() || HasUnclamped(kGL_APPLE_texture_max_level);
    constexpr uint32_t kRestricted = 1, kFull = 2;
    // ES 2 itself allows sizes that are not powers of two only with clamping and without mipmaps,
    // which is the restricted case. VideoCore stays restricted even if it reports the extension.
    const bool hasFullNPOT = IsAtLeastES3() || (!gl.isVideoCore && HasUnclamped(kGL_OES_texture_npot));
    caps.m_NPOTSupport = hasFullNPOT ? kFull : kRestricted;
    caps.m_HasMirrorOnce = IsCore(kGfxLevelCore44) ||
                           HasUnclamped(kGL_EXT_texture_mirror_clamp_to_edge, kGL_ARB_texture_mirror_clamp_to_edge,
                                        kGL_EXT_texture_mirror_clamp, kGL_ATI_texture_mirror_once);

    // On an ES 2 level, EXT_texture_storage counts only if the mip range can be limited, by the
    // Apple extension or because the driver itself is ES 3 or newer. A driver string with "3.0"
    // passes, one with "2.0" needs the extension.
    const bool canLimitMips = Has(kGL_APPLE_texture_max_level) || gl.driverGLESVersion > 2;
    const bool hasES2Storage =
        HasUnclamped(kGL_ARB_texture_storage) || (HasUnclamped(kGL_EXT_texture_storage) && canLimitMips);
    gl.hasES2TextureStorage = level == kGfxLevelES2 && hasES2Storage;
    gl.hasTextureStorage = IsES3() || IsCore(kGfxLevelCore42) || hasES2Storage ||
                           (IsAtLeastES3() && HasUnclamped(kGL_EXT_texture_storage));
    caps.m_SparseTextureSupport = IsAtLeastES3() && HasUnclamped(kGL_ARB_sparse_texture, kGL_EXT_sparse_texture);
    gl.hasTextureBuffer = level == kGfxLevelES31AEP || level == kGfxLevelES32 || IsCore(kGfxLevelCore43) ||
                          (level == kGfxLevelES31 && HasUnclamped(kGL_EXT_texture_buffer));
    const bool isOldRadeon =
        Contains(renderer, "Radeon HD 2") || Contains(renderer, "Radeon HD 3") || Contains(renderer, "Radeon HD 4");
    // Radeon HD 2, 3 and 4 series GPUs are excluded whatever the level or extensions say; "Radeon
    // HD 4" matches a "Radeon HD 4850".
    gl.hasTextureSwizzle = !isOldRadeon && (IsES3() || IsCore(kGfxLevelCore33) ||
                                            HasUnclamped(kGL_ARB_texture_swizzle, kGL_EXT_texture_swizzle));
    gl.hasTextureRG = IsAtLeastES3() || HasUnclamped(kGL_EXT_texture_rg);
    gl.hasStencilTexture = HasUnclamped(kGL_ARB_texture_stencil8, kGL_OES_texture_stencil8);
    gl.hasDirectStateAccess =
        IsCore(kGfxLevelCore45) || HasUnclamped(kGL_EXT_direct_state_access, kGL_ARB_direct_state_access);
    // NVIDIA needs at least core 4.0. As ES levels compare lower than that, the command line
    // argument has no effect on NVIDIA with ES.
    gl.hasSeamlessCubeMap =
        !(gl.isNvidia && level < kGfxLevelCore40) && (isDesktop || HasCommandLineArgument("force-desktop-glcontext"));
    gl.hasSamplerObjects = IsES3() || IsCore(kGfxLevelCore33) || HasUnclamped(kGL_ARB_sampler_objects);
    gl.hasInternalFormatQuery = IsCore(kGfxLevelCore43) || HasUnclamped(kGL_ARB_internalformat_query2);
    gl.hasASTCDecodeMode = HasUnclamped(kGL_EXT_texture_compression_astc_decode_mode);
    gl.hasASTCDecodeModeRGB9E5 = HasUnclamped(kGL_EXT_texture_compression_astc_decode_mode_rgb9e5);
    gl.hasASTCHDR = HasUnclamped(kGL_KHR_texture_compression_astc_hdr, kGL_KHR_texture_compression_astc_sliced_3d);

    caps.m_Has3DTextures = IsAtLeastES3() || Has(kGL_OES_texture_3D);
    caps.m_HasCompressed3DTextures = isES && IsComputeLevel(level);
    caps.m_HasDepthCubeMaps = IsAtLeastES3();
    SetShaderCap(kShaderCaps2DArray, IsAtLeastES3() && !gl.isVivante);
    // Uses the array bit set just above, so Vivante, which is denied 2D arrays, gets no 3D render
    // textures either.
    caps.m_Has3DRenderTextures = caps.m_Has3DTextures && caps.HasShaderCapabilities(kShaderCaps2DArray);
    SetShaderCap(kShaderCapsCubeArray,
                 level == kGfxLevelES31AEP || level == kGfxLevelES32 || IsCore(kGfxLevelCore40) ||
                     (IsAtLeastES3() && HasUnclamped(kGL_ARB_texture_cube_map_array, kGL_OES_texture_cube_map_array,
                                                     kGL_EXT_texture_cube_map_array)));
    const bool canCopy = level == kGfxLevelES31AEP || level == kGfxLevelES32 || IsCore(kGfxLevelCore43) ||
                         HasUnclamped(kGL_ARB_copy_image, kGL_OES_copy_image, kGL_EXT_copy_image);
    // All or nothing: either every kind of copy is offered or none.
    caps.m_CopyTextureSupport = canCopy ? uint32_t(kAllCopies) : 0;
    caps.m_HasMipStreaming = true;
}

void Detector::DetectTextureSizes()
{
    constexpr uint32_t kMaxUnits = 32;
    caps.m_MaxTextureUnits = GetAtMost(GL_MAX_COMBINED_TEXTURE_IMAGE_UNITS, kMaxUnits);
    gl.hasVertexShaderTexUnits = Get(GL_MAX_VERTEX_TEXTURE_IMAGE_UNITS) > 0;
    caps.m_MaxTextureSize = uint32_t(Get(GL_MAX_TEXTURE_SIZE));
    caps.m_MaxCubeMapSize = uint32_t(Get(GL_MAX_CUBE_MAP_TEXTURE_SIZE));
    // Limits of missing features are not queried, as the name may be unknown to the context.
    // Missing 3D textures give size 0, while missing arrays give 1 slice.
    caps.m_MaxTexture3DSize = caps.m_Has3DTextures ? uint32_t(Get(GL_MAX_3D_TEXTURE_SIZE)) : 0;
    caps.m_MaxTextureArraySlices =
        caps.HasShaderCapabilities(kShaderCaps2DArray) ? uint32_t(Get(GL_MAX_ARRAY_TEXTURE_LAYERS)) : 1;
    caps.m_MaxRenderTextureSize = uint32_t(Get(GL_MAX_RENDERBUFFER_SIZE));

    const bool hasAnisotropy = !gl.isForceClamped && (Has(kGL_EXT_texture_filter_anisotropic) ||
                                                      HasWebGLExtension(kWEBKIT_EXT_texture_filter_anisotropic));
    // A level of 1 means no anisotropy, so the flag below needs more than 1.
    caps.m_MaxAnisoLevel = hasAnisotropy ? Get(GL_MAX_TEXTURE_MAX_ANISOTROPY) : 1;
    caps.m_HasAnisoFiltering = caps.m_MaxAnisoLevel > 1;
}

void Detector::DetectFramebuffers()
{
    gl.hasNoSeparateStencil = level == kGfxLevelES2 && gl.isAdreno && gl.isLegacyES2;
    caps.m_HasDepthTextures =
        IsAtLeastES3() ||
        Has(kGL_OES_depth_texture, kGL_GOOGLE_depth_texture, kGL_WEBGL_depth_texture, kGL_ARB_depth_texture) ||
        HasWebGLExtension(kWEBGL_depth_texture);
    gl.hasPackedDepthStencil = IsAtLeastES3() || Has(kGL_OES_packed_depth_stencil, kGL_EXT_packed_depth_stencil);
    // Needs depth textures and the packed format, and is withheld from legacy Adreno GPUs on ES 2.
    caps.m_HasDepthStencilTextures = caps.m_HasDepthTextures && gl.hasPackedDepthStencil && !gl.hasNoSeparateStencil;
    gl.hasDepth24 = IsAtLeastES3() || Has(kGL_OES_depth24);

    gl.hasFramebufferBlit = IsAtLeastES3() || HasUnclamped(kGL_ARB_framebuffer_blit) ||
                            (HasUnclamped(kGL_NV_framebuffer_blit) && Has(kGL_NV_read_buffer));
    gl.hasSeparateFramebuffers = gl.hasFramebufferBlit || Has(kGL_APPLE_framebuffer_multisample);
    // Vivante gets its attachments through the draw target, but only where separate read and draw
    // targets exist; otherwise that name would be invalid.
    gl.framebufferTargetForBindingAttachment =
        gl.hasSeparateFramebuffers && gl.isVivante ? GL_DRAW_FRAMEBUFFER : GL_FRAMEBUFFER;
    gl.hasScaledResolve = HasUnclamped(kGL_EXT_framebuffer_multisample_blit_scaled);
    gl.hasMultipleRenderTargets = IsAtLeastES3() || HasWebGLExtension(kWEBGL_draw_buffers) ||
                                  (Has(kGL_NV_draw_buffers) && Has(kGL_NV_fbo_color_attachments));
    // Desktop GL without ES2 compatibility treats a framebuffer as incomplete if a draw buffer
    // names a missing attachment, so depth-only targets need their draw buffers emptied. Intel and
    // AMD are handled this way even with the extension.
    gl.needsEmptyDrawBuffers = isDesktop && (!Has(kGL_ARB_ES2_compatibility) || gl.isIntel || gl.isAMD);

    constexpr uint32_t kMaxTargets = 8;
    const uint32_t targets = gl.hasMultipleRenderTargets ? GetAtMost(GL_MAX_COLOR_ATTACHMENTS, kMaxTargets) : 1;
    caps.m_MaxRenderTargets = std::max(targets, 1U);
    // These bits are only added, so a bit from the level description survives a lower count. With
    // 4 to 7 targets just the first is added, with 8 both.
    if (targets >= 4)
        SetShaderCap(kShaderCapsMRT4, true);
    if (targets >= kMaxTargets)
        SetShaderCap(kShaderCapsMRT8, true);

    caps.m_HasScreenSpaceCascadedShadows = IsAtLeastES3();
    caps.m_HasRenderTextureShadowSampling = IsAtLeastES3();
    caps.m_HasShadows = caps.m_HasRawShadowDepthSampling = IsAtLeastES3() || caps.m_HasDepthTextures;
    caps.m_HasDeferredPrerequisites = true;
}

void Detector::DetectVertexFormats()
{
    // Components come in sets of four bytes.
    constexpr uint32_t kOf32Bits = 15, kOf16Bits = 10, kOf8Bits = 8;
    // Half floats are the only optional format; 0 means that no number of components is usable.
    const uint32_t half = IsAtLeastES3() || HasUnclamped(kGL_OES_vertex_half_float) ? kOf16Bits : 0;
    // Seen as bit masks, where bit n - 1 allows n components, 15 allows 1 to 4, 10 allows 2 or 4,
    // and 8 only 4, which keeps each attribute a multiple of four bytes. The position in the list
    // is the index of the format, so the order must not change.
    const uint32_t dimensions[] = {kOf32Bits, half,     kOf8Bits,  kOf8Bits,  kOf16Bits, kOf16Bits,
                                   kOf8Bits,  kOf8Bits, kOf16Bits, kOf16Bits, kOf32Bits, kOf32Bits};
    std::copy(std::begin(dimensions), std::end(dimensions), caps.m_VertexFormatDimensions);
    constexpr uint32_t kMaxAttributes = 15;
    gl.maxAttributes = GetAtMost(GL_MAX_VERTEX_ATTRIBS, kMaxAttributes);
    gl.hasVertexArrayObjects = level >= kGfxLevelES31 || Has(kGL_ARB_vertex_array_object, kGL_OES_vertex_array_object);
}

void Detector::DetectBuffers()
{
    constexpr uint64_t kMinSize = 64;
    gl.minBufferSize = kMinSize;
    gl.hasCopyBuffer = IsAtLeastES3() || HasUnclamped(kGL_ARB_copy_buffer);
    // The copy target exists for such transfers and does not disturb the bindings used for
    // drawing. Without it, the array buffer target has to serve.
    gl.memoryBufferTarget = gl.hasCopyBuffer ? kGLCopyWriteBuffer : kGLArrayBuffer;
    gl.bindsBuffersAtOwnTarget = gl.isMali;
    gl.hasMapBuffer = isDesktop || HasUnclamped(kGL_OES_mapbuffer, kGL_ARB_vertex_buffer_object);
    gl.hasMapBufferRange = IsAtLeastES3() || HasUnclamped(kGL_EXT_map_buffer_range, kGL_ARB_map_buffer_range);
    // Flushing, append buffers and pre-mapped buffers all rest on mapping a range, so they follow
    // that one flag.
    gl.hasFlushMappedRange = gl.hasMapBufferRange;
    caps.m_HasAppendBuffers = gl.hasMapBufferRange;
    caps.m_HasPreMappedBuffers = gl.hasMapBufferRange;
    gl.hasES2Compatibility = isES || IsCore(kGfxLevelCore41) || HasUnclamped(kGL_ARB_ES2_compatibility);
    gl.hasES3Compatibility = isDesktop && Has(kGL_ARB_ES3_compatibility);
    gl.hasES31Compatibility = isDesktop && Has(kGL_ARB_ES3_1_compatibility);
    gl.hasES32Compatibility = isDesktop && Has(kGL_ARB_ES3_2_compatibility);
}

void Detector::DetectUniformBuffers()
{
    constexpr uint32_t kComponents = 4;
    // ES 2 counts in vectors of four components, the other levels in single components. 128
    // vectors become 512, so both cases store the same unit.
    gl.maxVertexUniforms = IsAtLeastES3() ? uint32_t(Get(GL_MAX_VERTEX_UNIFORM_COMPONENTS))
                                          : uint32_t(Get(GL_MAX_VERTEX_UNIFORM_VECTORS)) * kComponents;
    gl.hasUniformBuffers =
        (IsAtLeastES3() || HasUnclamped(kGL_ARB_uniform_buffer_object)) && !gl.disablesUniformBuffers;
    // Zero marks missing uniform buffers, and the queries below are skipped then. The maximum
    // constant buffer size copies this 0 as well.
    gl.maxUniformBlockSize = gl.maxUniformBufferBindings = gl.mapWholeUBOForWritingFlags = 0;
    caps.m_MinConstantBufferOffsetAlignment = 0;
    caps.m_HasSetConstantBuffer = gl.hasUniformBuffers && IsComputeLevel(level);
    caps.m_HasBatchedDraws = gl.hasUniformBuffers;
    if (gl.hasUniformBuffers)
    {
        constexpr uint32_t kMaxBindings = 64;
        gl.maxUniformBlockSize = uint32_t(Get(GL_MAX_UNIFORM_BLOCK_SIZE));
        gl.maxUniformBufferBindings = GetAtMost(GL_MAX_UNIFORM_BUFFER_BINDINGS, kMaxBindings);
        caps.m_MinConstantBufferOffsetAlignment = uint32_t(Get(GL_UNIFORM_BUFFER_OFFSET_ALIGNMENT));
        // Adreno maps without the unsynchronized flag and Mali without the invalidate flag; other
        // GPUs get both. Unsynchronized mapping does not wait for the GPU, so the writer must
        // avoid data still in use.
        gl.mapWholeUBOForWritingFlags = GL_MAP_WRITE_BIT | (gl.isAdreno ? 0 : GL_MAP_UNSYNCHRONIZED_BIT) |
                                        (gl.isMali ? 0 : GL_MAP_INVALIDATE_BUFFER_BIT);
    }
    constexpr uint32_t kLeastAlignment = 16;
    caps.m_MaxConstantBufferSize = gl.maxUniformBlockSize;
    // Keeps the alignment usable as a divisor or step even without uniform buffers: 0 becomes 16,
    // while a reported 256 stays.
    caps.m_MinConstantBufferOffsetAlignment = std::max(caps.m_MinConstantBufferOffsetAlignment, kLeastAlignment);

    const bool canInstance =
        IsAtLeastES3() ||
        (!gl.isForceClamped && (Has(kGL_NV_draw_instanced, kGL_EXT_draw_instanced, kGL_ARB_draw_instanced) ||
                                HasWebGLExtension(kANGLE_instanced_arrays)));
    // Instancing needs uniform buffers too, so switching these off also removes it, even on levels
    // where instanced draws are built in.
    SetShaderCap(kShaderCapsInstancing, gl.hasUniformBuffers && canInstance);
    constexpr uint32_t kAdrenoBatch = 128, kPowerVRBatch = 64, kDefaultBatch = 2, kUnlimited = 0xFFFFFFFF;
    const uint32_t batch = gl.isAdreno ? kAdrenoBatch : gl.isPowerVR ? kPowerVRBatch : 0;
    // Adreno is limited to 128 and PowerVR to 64, and both use the limit as the default. Other
    // GPUs have no limit but start with a default of 2.
    caps.m_MaxFlexibleArrayBatchSize = gl.maxFlexibleArrayBatchSize = batch ? batch : kUnlimited;
    gl.defaultFlexibleArrayBatchSize = batch ? batch : kDefaultBatch;
}

void Detector::DetectBlending()
{
    const bool isOldCore = level == kGfxLevelCore32 || level == kGfxLevelCore33;
    // Vega is excluded at every level. Core 3.2 and 3.3 need the extension, while ES 3.1 levels go
    // without even if an extension offers it.
    caps.m_HasSeparatedRenderTargetsBlend = !gl.isVega && (level == kGfxLevelES32 || IsCore(kGfxLevelCore40) ||
                                                           (isOldCore && Has(kGL_ARB_draw_buffers_blend)));
    caps.m_HasBlendMinMax = IsAtLeastES3() || Has(kGL_EXT_blend_minmax);
    caps.m_HasAdvancedBlend = level == kGfxLevelES31AEP || level == kGfxLevelES32 ||
                              HasUnclamped(kGL_KHR_blend_equation_advanced, kGL_NV_blend_equation_advanced);
    caps.m_HasCoherentAdvancedBlend =
        HasUnclamped(kGL_KHR_blend_equation_advanced_coherent, kGL_NV_blend_equation_advanced_coherent);
}

void Detector::DetectQueries()
{
    constexpr uint32_t kMaxQueries = 65536;
    gl.maxTimeQueriesCount = kMaxQueries;
    gl.hasDisjointTimerQuery = HasUnclamped(kGL_EXT_disjoint_timer_query);
    const PlayerSettings* settings = GetPlayerSettingsPtr();
    // Needs the timer extension, the player setting and all three query functions. The settings
    // may be null, which counts as switched off.
    caps.m_HasGpuRecorder = gl.hasDisjointTimerQuery && settings && settings->enableOpenGLProfilerGPURecorders &&
                            api.glGenQueries && api.glGetQueryObjectuiv && api.glGetQueryObjectui64v;
    const bool hasTimers =
        IsCore(kGfxLevelCore33) || gl.hasDisjointTimerQuery || HasUnclamped(kGL_ARB_timer_query, kGL_NV_timer_query);
    const bool isForFrameTiming = settings && settings->enableFrameTimingStats && gl.hasDisjointTimerQuery;
    // Timestamps are given up when the GPU recorder or frame timing uses the timer queries, so at
    // most one of these uses is active.
    caps.m_HasGPUTimestamps = hasTimers && !isForFrameTiming && !caps.m_HasGpuRecorder;
    caps.m_HasGPUFence = true;
}

void Detector::DetectWorkarounds()
{
    constexpr std::string_view kPrefix = "OpenGL ES 3.2 build 1.";
    const std::string_view version(caps.m_DriverVersionString.c_str(), caps.m_DriverVersionString.size());
    // Set first, so that GPUs not matching the test get a definite answer.
    gl.hasPowerVRBuild13To17 = false;
    if (gl.isPowerVR && IsES3() && version.starts_with(kPrefix))
    {
        // Reads the number after the fixed prefix; atoi stops at the first character that is not a
        // digit. "OpenGL ES 3.2 build 1.13" gives 13 and matches, while "1.9" gives 9 and "1.130"
        // gives 130, which do not.
        const int build = atoi(std::string(version.substr(kPrefix.size())).c_str());
        gl.hasPowerVRBuild13To17 = build >= 13 && build <= 17;
    }
}
} // namespace

// Needs a current context, because detection queries GL directly. On return, level holds the
// clamped level, which may be lower than the one requested, so the caller should go on with the
// new value.
void DetectGLCapabilities(const GLFunctions& gl, GraphicsCaps& caps, uint32_t& level,
                          const dynamic_array<std::string_view>& extensions)
{
    Detector detector(gl, caps);
    detector.Identify(level);
    caps.m_VideoMemoryMB = GetVideoMemory();
    detector.DetectAll(extensions);
    // Comes last because it takes the capabilities filled in above.
    BuildGLFormatUsageTable(gl, caps);
}

/*
 * Feeds made-up driver answers to the OpenGL capability detection and checks which features,
 * limits and levels come out. A test sets the strings, numbers and extensions of the FakeDriver,
 * runs Detect, then reads the global GetGLCaps() and its own GraphicsCaps. Both are written again
 * by later calls in the same test, so the order of the steps matters. Command line options and the
 * fake system version also steer the result. The translation tables, the error log and the layout
 * of the hardware report are checked in the last tests.
 */
#include "Platform/OpenGL/GLCapabilities.h"

#include "Platform/OpenGL/GLErrors.h"
#include "Platform/OpenGL/GLExtensions.h"
#include "Platform/OpenGL/GLHardwareReport.h"
#include "Platform/OpenGL/GLTranslationTables.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/FakeSystemInformation.h"

#include <deque>
#include <gtest/gtest.h>
#include <map>

namespace
{
/// Another machine's OpenGL, as far as it says what it can do.
struct FakeDriver
{
    // The lambdas below capture nothing and reach their data through this static pointer, so the
    // driver constructed last answers the calls. It has to outlive the use of its functions.
    FakeDriver() { s_Driver = this; }

    GLFunctions GetFunctions()
    {
        GLFunctions gl;
        // A name that is not in the map gets an empty string, not null. The returned pointer holds
        // until a test assigns that string again.
        gl.glGetString = [](GLenum name) { return reinterpret_cast<const GLubyte*>(s_Driver->strings[name].c_str()); };
        gl.glGetStringi = [](GLenum, GLuint i)
        { return reinterpret_cast<const GLubyte*>(s_Driver->extensions[i].c_str()); };
        gl.glGetIntegerv = [](GLenum name, GLint* value)
        {
            // The count is taken from the list at each call, so a test changes only `extensions`
            // and the two cannot disagree. Names without an entry read as 0.
            s_Driver->numbers[GL_NUM_EXTENSIONS] = GLint(s_Driver->extensions.size());
            *value = s_Driver->numbers[name];
        };
        gl.glGetIntegeri_v = [](GLenum name, GLuint, GLint* value) { *value = s_Driver->numbers[name]; };
        // Writes a single value: a query for one number gets 4 in slot 0. That is less than the 8
        // of GL_MAX_SAMPLES, which lets a test tell the limit of a format from the general one.
        gl.glGetInternalformativ = [](GLenum, GLenum, GLenum, GLsizei count, GLint* values) { values[count / 2] = 4; };
        gl.glGetError = []
        {
            // Errors come out oldest first, one for each call, as with a queue of pending errors
            // in a real driver.
            if (s_Driver->errors.empty())
                return GLenum(GL_NO_ERROR);
            const GLenum error = s_Driver->errors.front();
            s_Driver->errors.pop_front();
            return error;
        };
        return gl;
    }

    /// Returns the level that is left.
    uint32_t Detect(uint32_t level, GraphicsCaps& caps)
    {
        const GLFunctions gl = GetFunctions();
        dynamic_array<std::string_view> names;
        // The order matters: the names must be there before they are parsed, the tables are set up
        // from the detected caps, and the multisample check needs those tables.
        QueryGLExtensionNames(gl, level, names);
        ParseGLExtensions(names);
        DetectGLCapabilities(gl, caps, level, names);
        GLTranslationTables tables;
        tables.InitGLTranslationTables(caps, level);
        DetectGLMultisampleSupport(gl, tables, caps);
        return level;
    }

    std::map<GLenum, std::string> strings = {{GL_RENDERER, "GPU"}, {GL_VENDOR, "Maker"}, {GL_VERSION, "4.1 Driver"}};
    std::map<GLenum, GLint> numbers = {{GL_MAJOR_VERSION, 4},
                                       {GL_MINOR_VERSION, 1},
                                       {GL_MAX_SAMPLES, 8},
                                       {GL_MAX_COLOR_ATTACHMENTS, 16},
                                       {GL_MAX_COMBINED_TEXTURE_IMAGE_UNITS, 192}};
    std::vector<std::string> extensions;
    std::deque<GLenum> errors;

private:
    static inline FakeDriver* s_Driver = nullptr;
};

struct GLCapabilitiesTest : testing::Test
{
    // The capabilities are global, so what an earlier test detected is wiped first.
    GLCapabilitiesTest() { GetGLCaps() = {}; }
    // Takes the options of Start back, or they would apply to the tests that follow.
    ~GLCapabilitiesTest() override { InitCommandLineFlags(0, nullptr); }
    void Start(const char* option)
    {
        m_Arguments[1] = option;
        InitCommandLineFlags(2, m_Arguments);
    }

    const char* m_Arguments[2] = {"Player"};
    FakeSystemInformation machine;
    FakeDriver driver;
    GraphicsCaps caps;
};
} // namespace

TEST_F(GLCapabilitiesTest, LowersTheLevelToTheContexts)
{
    // A context older than the wanted level lowers it: 9 becomes 7 on 3.3 and 6 on 3.2, and 5
    // becomes 3 on 3.1 and 1 on 2.0. A newer context never raises it: 9 stays 9 on 4.5, and 1
    // stays 1 on 3.0.
    const struct
    {
        uint32_t wanted;
        int major, minor;
        uint32_t level, kinds;
    } cases[] = {{9, 4, 1, 9, 2}, {9, 4, 5, 9, 2},  {13, 4, 5, 13, 3}, {9, 3, 3, 7, 1},
                 {9, 3, 2, 6, 1}, {13, 4, 0, 8, 1}, {5, 3, 2, 5, 3},   {5, 3, 1, 3, 2},
                 {5, 3, 0, 2, 1}, {4, 3, 1, 4, 3},  {5, 2, 0, 1, 1},   {1, 3, 0, 1, 1}};
    // The rows share one driver and one caps, so a value that detection fails to overwrite shows
    // up as a mismatch in a later row.
    for (const auto& test : cases)
    {
        driver.numbers[GL_MAJOR_VERSION] = test.major;
        driver.numbers[GL_MINOR_VERSION] = test.minor;
        EXPECT_EQ(driver.Detect(test.wanted, caps), test.level) << test.major << '.' << test.minor;
        EXPECT_EQ(GetGLCaps().programKindCount, test.kinds) << "at level " << test.level;
        EXPECT_EQ(caps.HasShaderCapabilities(kShaderCapsCompute), IsComputeLevel(test.level));
    }
}

TEST_F(GLCapabilitiesTest, KnowsExtensionsAndWhatOptionsLeaveOfThem)
{
    // The third name is unknown but begins like the second, which must still be recognised beside
    // it.
    driver.extensions = {"GL_ARB_texture_view", "GL_ARB_copy_image", "GL_ARB_copy_image_not_this", "GL_KHR_debug"};
    driver.Detect(9, caps);
    // 31 is 11111 in binary: the five lowest copy flags are set together.
    EXPECT_TRUE(GetGLCaps().hasTextureView && caps.m_CopyTextureSupport == 31);
    EXPECT_TRUE(HasGLExtension(kGL_KHR_debug) && !HasGLExtension(kGL_ARB_copy_buffer));
    // The list has no S3TC extension, so at level 9 the format must be granted without one.
    EXPECT_TRUE(caps.IsFormatSupported(kFormatBC1_UNorm, kUsageSample));

    Start("-force-clamped");
    driver.Detect(9, caps);
    // The driver still lists both extensions, so the option alone takes these features away.
    EXPECT_FALSE(GetGLCaps().hasTextureView || caps.m_CopyTextureSupport);
    EXPECT_TRUE(caps.IsFormatSupported(kFormatBC1_UNorm, kUsageSample)) << "all desktops have them";
    driver.numbers[GL_MAJOR_VERSION] = 3;
    driver.extensions = {"GL_EXT_texture_compression_s3tc"};
    driver.Detect(2, caps);
    // At level 2 BC1 is refused although its extension is listed, since the clamping option is
    // still in force.
    EXPECT_FALSE(caps.IsFormatSupported(kFormatBC1_UNorm, kUsageSample));

    Start("-no-extensions");
    driver.Detect(2, caps);
    // The driver still lists the S3TC extension, so the first half shows that the option hides it.
    // The second shows that names parsed earlier do not linger.
    EXPECT_FALSE(HasGLExtension(kGL_EXT_texture_compression_s3tc) || HasGLExtension(kGL_KHR_debug));
}

TEST_F(GLCapabilitiesTest, WorksAroundWhatSomeMachinesGetWrong)
{
    machine.operatingSystemVersion = {10, 13, 0};
    driver.strings[GL_RENDERER] = "Intel HD Graphics 6200";
    {
        CapturedLog log;
        driver.Detect(9, caps);
        // The whole log is compared, so any further message from detection fails the test too.
        EXPECT_EQ(log.GetText(), "MSAA support is disabled on High Sierra for this GPU\n");
    }
    // One sample is left although the driver reports 8. With system 10.12.6 the same GPU gets its
    // 8 back.
    EXPECT_TRUE(!caps.m_HasMultiSampledRenderTextures && GetGLCaps().maxAASamples == 1);
    machine.operatingSystemVersion = {10, 12, 6};
    driver.Detect(9, caps);
    EXPECT_TRUE(caps.m_HasMultiSampledRenderTextures && GetGLCaps().maxAASamples == 8);
    EXPECT_TRUE(caps.IsFormatSupported(kFormatRGBA8_UNorm, kUsageMSAA4x)) << "as the driver says of the format";
    // The general maximum is 8, but the driver answers 4 for the format, and the smaller number
    // decides.
    EXPECT_FALSE(caps.IsFormatSupported(kFormatRGBA8_UNorm, kUsageMSAA8x));

    driver.strings[GL_RENDERER] = "ATI Radeon HD 4670";
    driver.Detect(9, caps);
    EXPECT_FALSE(GetGLCaps().hasTextureSwizzle);
    driver.strings[GL_RENDERER] = "Apple M1";
    driver.Detect(9, caps);
    EXPECT_TRUE(GetGLCaps().isPowerVR && GetGLCaps().maxFlexibleArrayBatchSize == 64);

    // Phones
    driver.numbers[GL_MAJOR_VERSION] = 2;
    driver.strings[GL_RENDERER] = "Mali-400 MP";
    driver.strings[GL_VERSION] = "OpenGL ES 2.0 build 7";
    driver.Detect(1, caps);
    EXPECT_TRUE(GetGLCaps().isLegacyES2 && caps.m_ActiveTier == 0 && GetGLCaps().driverGLESVersion == 2);
    // Only the text behind the version number is kept here, while m_FixedVersionString has the
    // whole of it.
    EXPECT_EQ(caps.m_DriverLibraryString, "build 7");
    EXPECT_EQ(caps.m_FixedVersionString, "OpenGL ES 2.0 build 7");
    driver.numbers[GL_MAJOR_VERSION] = 3;
    driver.numbers[GL_MINOR_VERSION] = 2;
    driver.strings[GL_RENDERER] = "PowerVR Rogue";
    driver.strings[GL_VERSION] = "OpenGL ES 3.2 build 1.14@6";
    driver.Detect(5, caps);
    EXPECT_TRUE(GetGLCaps().hasPowerVRBuild13To17 && GetGLCaps().clearsDontCare);
}

TEST_F(GLCapabilitiesTest, TranslatesForOldContextsInTheirOwnWords)
{
    driver.numbers[GL_MAJOR_VERSION] = 2;
    driver.Detect(1, caps);
    GLTranslationTables tables;
    // Detect throws its own tables away, so the test builds another set from the same caps and
    // level.
    tables.InitGLTranslationTables(caps, 1);
    // The OES extension has its own number for half floats, which differs from GL_HALF_FLOAT of
    // later versions.
    EXPECT_EQ(tables.GetGLVertexFormat(1).type, GLenum(GL_HALF_FLOAT_OES));
    EXPECT_EQ(tables.GetGLVertexFormat(10).mode, kGLAttributeFloat);
    EXPECT_EQ(tables.GetGLFormatDesc(kFormatETC_UNorm).internalFormat, GLenum(GL_ETC1_RGB8_OES));
    // The driver lists no extensions, and plain OpenGL ES 2.0 promises no more than 16 bits of
    // depth.
    EXPECT_EQ(tables.GetGLFormatDesc(kFormatD24_UNorm_S8_UInt).internalFormat, GLenum(GL_DEPTH_COMPONENT16));

    // The rectangle target counts as 2D even before it is registered. That is why registering it
    // as 3D fails below and as 2D works, which makes two targets for 2D.
    EXPECT_EQ(tables.GetTextureDimensionForGLTarget(GL_TEXTURE_RECTANGLE), kTexDim2D);
    EXPECT_EQ(tables.GetTextureDimensionForGLTarget(GL_TEXTURE_1D), kTexDimUnknown);
    EXPECT_FALSE(tables.RegisterGLTextureTarget(kTexDimAny, GL_TEXTURE_1D, GL_SAMPLER_1D));
    EXPECT_FALSE(tables.RegisterGLTextureTarget(kTexDim3D, GL_TEXTURE_RECTANGLE, GL_SAMPLER_1D));
    EXPECT_TRUE(tables.RegisterGLTextureTarget(kTexDim2D, GL_TEXTURE_RECTANGLE, GL_SAMPLER_2D_RECT));
    EXPECT_EQ(tables.GetGLTextureTargetCount(kTexDim2D), 2U);
}

TEST_F(GLCapabilitiesTest, LogsErrorsUpToALimit)
{
    const GLFunctions gl = driver.GetFunctions();
    CapturedLog log;
    EXPECT_TRUE(CheckGLError(gl, nullptr, "Here", 1));
    driver.errors = {GL_INVALID_OPERATION, 0x507};
    EXPECT_FALSE(CheckGLError(gl, "PLUG-IN", "Here", 1));
    EXPECT_EQ(log.TakeText(),
              "PLUG-IN: GL_INVALID_OPERATION: Operation illegal in current state\nPLUG-IN: Unknown error\n");
    driver.errors.assign(12, GL_INVALID_ENUM);
    EXPECT_FALSE(CheckGLError(gl, nullptr, "Here", 1));
    // Of 12 errors one is left, so the check stops after 11. Without a limit, a driver that
    // reports errors forever would hang the caller.
    EXPECT_EQ(driver.errors.size(), 1U);
}

TEST(GLHardwareReport, FeaturesHaveTheirPlaces)
{
    GraphicsCapsGLES caps;
    caps.isForceClamped = caps.invalidatesDefaultDepth = true;
    caps.hasSRGBDecode = caps.hasScaledResolve = caps.hasMapBuffer = true;
    caps.hasASTCHDR = true;
    caps.minorVersion = 5;
    dynamic_array<HardwareReportField> fields;
    AppendGLReportFields(caps, fields);
    ASSERT_EQ(fields.size(), 21);
    // Flags are packed as bits, and the six set above give six bits: 0 and 15 here, 0, 15 and 31
    // in the next field, 17 in the third. Moving a flag changes what a reader of the report sees.
    EXPECT_EQ(fields[0].value, 0x8001);
    EXPECT_EQ(fields[1].value, 0x80008001);
    EXPECT_EQ(fields[2].value, 0x20000);
    EXPECT_EQ(fields[20].name, "gl_minorVersion");
    EXPECT_EQ(fields[20].value, 5);
}

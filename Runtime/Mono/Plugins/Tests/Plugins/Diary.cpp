/*
 * A plug-in for the tests that turns the engine's calls into lines of text such as "render 2".
 * ReadDiary hands the text over and starts a new one. The exported functions have C linkage, so
 * that they can be looked up by their plain names.
 */
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"

#include <cstdio>
#include <string>

// Notes what the engine calls, a line each.

static std::string s_Text;

// A line is cut after 99 characters, as the buffer also holds the terminator.
static void Note(const char* format, auto... arguments)
{
    char line[100];
    snprintf(line, sizeof(line), format, arguments...);
    s_Text.append(line).append("\n");
}

// Virtual calls go by position, so the order here must be that of the engine's class. Nothing is
// defined, since the engine supplies the object.
struct ShaderCompilerExtConfig
{
    virtual ~ShaderCompilerExtConfig();
    virtual void AddKeyword(const char* keyword);
    virtual void AddGpuProgramTypeMask(uint32_t mask);
    virtual void AddProgramKindMask(uint32_t mask);
};

extern "C"
{
    const char* ReadDiary()
    {
        // Static, so that the returned pointer stays valid until the next call.
        static std::string s_Read;
        s_Read = std::move(s_Text);
        s_Text.clear();
        return s_Read.c_str();
    }

    void QuarnPluginLoad(PluginInterfaceRegistry* interfaces)
    {
        const InterfaceGUID graphics = {0x7CBA0A9CA4DDB544, 0x8C5AD4926EB17B11};
        Note("load %s", interfaces->getInterface(&graphics) ? "with graphics" : "without");
    }
    void QuarnSetGraphicsDevice(void* device, int32_t renderer, int32_t event)
    {
        Note("device %d %d", renderer, event);
    }
    void QuarnRenderEvent(int32_t eventID)
    {
        Note("render %d", eventID);
    }
    // Reports 7 definitions but gives no array, so a caller must not read through the pointer.
    int32_t QuarnGetAudioEffectDefinitions(void*** definitions)
    {
        *definitions = nullptr;
        return 7;
    }
    void QuarnRenderingExtEvent(int32_t eventID, void* data)
    {
        Note("extension %d %s", eventID, static_cast<const char*>(data));
    }
    bool QuarnRenderingExtQuery(int32_t queryID)
    {
        return queryID == 32;
    }
    void QuarnShaderCompilerExtEvent(int32_t event, void* data)
    {
        Note("shaders %d", event);
        auto* config = static_cast<ShaderCompilerExtConfig*>(data);
        // INK comes twice, so the engine has to drop the repeat.
        for (const char* keyword : {"INK", "PAPER", "INK"})
            config->AddKeyword(keyword);
        config->AddGpuProgramTypeMask(1 << 3);
        config->AddProgramKindMask(1 << 5);
    }
}

/*
 * Registers the GLApi in use and prepares it for the current context. Before Initialize there is
 * no registered object: GetGLApiPtr returns null then, and GetGLApi must not be called.
 */
#include "Platform/OpenGL/GLApi.h"

#include "Platform/OpenGL/GLCapabilities.h"
#include "Platform/OpenGL/GLExtensions.h"
#include "Platform/OpenGL/GraphicsContext.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"

#include <algorithm>
#include <iterator>

static GLApi* s_Api = nullptr;

GLApi& GetGLApi()
{
    return *s_Api;
}

GLApi* GetGLApiPtr()
{
    return s_Api;
}

GLApi::GLApi()
{
    std::fill(std::begin(m_Buffers), std::end(m_Buffers), kNoGLObject);
    std::fill(std::begin(m_ShaderStorageBuffers), std::end(m_ShaderStorageBuffers), kNoGLObject);
    std::fill(std::begin(m_AtomicCounterBuffers), std::end(m_AtomicCounterBuffers), kNoGLObject);
}

GLApi::~GLApi()
{
    // Another object may have been initialised since, and that one stays registered.
    if (s_Api == this)
        s_Api = nullptr;
}

void GLApi::Initialize(uint32_t& level)
{
    m_ContextTag = GetCurrentCGLContextOrInvalid();
    s_Api = this;
    GraphicsCaps& caps = GetGraphicsCaps();
    GetGLCaps().level = level;

    // These functions must be there before the extensions can be queried; the capabilities build
    // on the extensions, and the tables on the capabilities.
    LoadGLQueryFunctions(*this);
    dynamic_array<std::string_view> extensions;
    QueryGLExtensionNames(*this, level, extensions);
    ParseGLExtensions(extensions);
    LoadGLFunctions(*this, level);
    DetectGLCapabilities(*this, caps, level, extensions);
    m_Tables.InitGLTranslationTables(caps, level);
    DetectGLMultisampleSupport(*this, m_Tables, caps);
}

#pragma once

#include "Platform/OpenGL/GLFunctions.h"
#include "Runtime/Core/DynamicArray.h"

#include <string_view>

class GLTranslationTables;
struct GraphicsCaps;

// How the device learns what the current context can do. GLApi::Initialize calls these, in this order, with
// LoadGLFunctions after the first.

/// Lists the driver's extensions. The driver keeps the texts. With "no-extensions" there are none.
void QueryGLExtensionNames(const GLFunctions& gl, uint32_t level, dynamic_array<std::string_view>& names);
/// Fills in the capabilities, formats and all, and logs what kind of machine it is. The level is lowered when the
/// context has less than was asked for.
void DetectGLCapabilities(const GLFunctions& gl, GraphicsCaps& caps, uint32_t& level,
                          const dynamic_array<std::string_view>& extensions);
/// Adds with how many samples each format can be drawn into.
void DetectGLMultisampleSupport(const GLFunctions& gl, const GLTranslationTables& tables, GraphicsCaps& caps);

// For DetectGLCapabilities itself: what can be done with each format, and which ones are the default.
void BuildGLFormatUsageTable(const GLFunctions& gl, GraphicsCaps& caps);

#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace GameData
{

/// One stage of a shader for Metal, as shaders hold it: a text, and which of its functions is the program.
struct MetalProgram
{
    std::string function;
    std::string source;
    uint32_t version = 5;
    static constexpr uint32_t kNoPointSize = 1;
    uint32_t flags = kNoPointSize | 4 | 32; // counters have buffers of their own, one text for all remap keys
    uint32_t colorMask = 0xFFFFFFFF;

    std::string Bytes() const;
};

/// What a program's text declares. Of the function's parameters these count:
///
///     constant Globals& Globals [[buffer(0)]]       // the fields are properties, by their names
///     const device float4* _Points [[buffer(1)]]
///     texture2d<float> _MainTex [[texture(1)]]
///     sampler sampler_MainTex [[sampler(1)]]
///     VertexIn in [[stage_in]]                      // the fields are called POSITION, NORMAL, COLOR, TEXCOORD0 ...
struct MetalDeclarations
{
    MetalDeclarations(const std::string& source, const std::string& function);

    struct Value
    {
        std::string name;
        bool isInteger;
        uint32_t rows;
        uint32_t columns;
        uint32_t arraySize;
        uint32_t offset;
    };
    struct Structure // or an array of them
    {
        std::string name;
        uint32_t arraySize;
        uint32_t offset;
        uint32_t size;
        std::vector<Value> values;
    };
    struct ConstantBuffer
    {
        std::string name;
        uint32_t binding;
        uint32_t size;
        std::vector<Value> values;
        std::vector<Structure> structures;
    };
    struct Texture
    {
        std::string name;
        uint32_t slot;
        int32_t sampler; // -1: none
        uint32_t dimension;
    };
    std::vector<ConstantBuffer> constantBuffers;
    std::vector<std::pair<std::string, uint32_t>> buffers; // others, and their places
    std::vector<Texture> textures;
    std::vector<std::pair<uint32_t, uint32_t>> inputs; // channels, and the attributes that take them
};

/// The first function of that kind, "vertex" or "fragment".
std::string FindMetalFunction(const std::string& source, const std::string& kind);

} // namespace GameData

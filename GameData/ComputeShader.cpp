#include "GameData/ComputeShader.h"

#include "GameData/MetalProgram.h"
#include "GameData/MetalTranslation.h"

#include <fstream>
#include <sstream>
#include <stdexcept>

namespace GameData
{

static Field List(std::string name, Field element, std::vector<Field> elements = {})
{
    return Sequence(std::move(name), "vector", std::move(element), std::move(elements));
}

static Field Resources(std::string name, const std::vector<std::string>& resources = {})
{
    const auto resource = [](const std::string& text)
    {
        return Struct("data", "ComputeShaderResource",
                      {String("name", text), String("generatedName", text), Int("bindPoint", 0),
                       Int("samplerBindPoint", 0), Int("texDimension", -1)});
    };
    std::vector<Field> elements;
    for (const std::string& each : resources)
        elements.push_back(resource(each));
    return List(std::move(name), resource(""), std::move(elements));
}

Field EmptyComputeKernel()
{
    Field groupSize = Sequence("threadGroupSize", "staticvector", UInt("data", 0), {UInt("data", 0)});
    groupSize.children[0].aligned = groupSize.aligned = false;
    return Struct("data", "ComputeShaderKernel",
                  {List("cbVariantIndices", UInt("data", 0)), Resources("cbs"), Resources("textures"),
                   List("builtinSamplers",
                        Struct("data", "ComputeShaderBuiltinSampler", {UInt("sampler", 0), Int("bindPoint", 0)})),
                   Resources("inBuffers"), Resources("outBuffers"), Bytes("code", "", 1), std::move(groupSize),
                   SInt64("requirements", 0)})
        .Version(2);
}

static Field KernelWithPrograms(const ComputeKernel& kernel)
{
    std::vector<Field> programs, indices;
    const auto index = [](const std::string& keywords, size_t place) {
        return Struct("data", "pair", {String("first", keywords), UInt("second", uint32_t(place))});
    };
    for (const auto& [keywords, code] : kernel.programs)
    {
        indices.push_back(index(keywords, programs.size()));
        programs.push_back(EmptyComputeKernel());
        programs.back()["code"] = code;
        programs.back()["textures"] = Resources("textures", kernel.textures);
        programs.back()["inBuffers"] = Resources("inBuffers", kernel.inBuffers);
        programs.back()["outBuffers"] = Resources("outBuffers", kernel.outBuffers);
    }
    return Struct("data", "ComputeShaderKernelParent",
                  {String("name", kernel.name), List("uniqueVariants", EmptyComputeKernel(), std::move(programs)),
                   List("variantIndices", index("", 0), std::move(indices)), Strings("globalKeywords", {}),
                   Strings("localKeywords", kernel.keywords), Strings("dynamicKeywords", {})})
        .Version(3);
}

Field EmptyComputeVariant(std::string name)
{
    Field parameter = Struct("data", "ComputeShaderParam",
                             {String("name", ""), Int("type", 0), UInt("offset", 0), UInt("arraySize", 0),
                              UInt("rowCount", 0), UInt("colCount", 0)});
    Field buffer = Struct("data", "ComputeShaderCB",
                          {String("name", ""), Int("byteSize", 0), List("params", std::move(parameter))});
    return Struct(std::move(name), "ComputeShaderPlatformVariant",
                  {Int("targetRenderer", 0), Int("targetLevel", 0), List("kernels", KernelWithPrograms({})),
                   List("constantBuffers", std::move(buffer)), Bool("resourcesResolved", false).Align()})
        .Version(2);
}

/// Numbers the buffers of a kernel. Its own buffers follow the one with the values.
static void NumberBuffers(Field& program, const ComputeKernel& kernel)
{
    int place = 1;
    for (const auto& [list, count] :
         {std::pair("inBuffers", kernel.inBuffers.size()), std::pair("outBuffers", kernel.outBuffers.size())})
        for (size_t i = 0; i < count; ++i)
            program[list][i]["bindPoint"] = place++;
}

static Field MetalVariant(const std::vector<ComputeKernel>& kernels)
{
    constexpr int kMetal = 16;
    Field variant = EmptyComputeVariant("data");
    variant["targetRenderer"] = kMetal;
    const MetalDeclarations::ConstantBuffer values =
        MetalDeclarations(kernels[0].metalCode, "computeMain").constantBuffers.at(0);
    std::vector<Field> parameters, elements;
    for (const MetalDeclarations::Value& value : values.values)
        parameters.push_back(Struct("data", "ComputeShaderParam",
                                    {String("name", value.name), Int("type", value.isInteger),
                                     UInt("offset", value.offset), UInt("arraySize", value.arraySize),
                                     UInt("rowCount", value.rows), UInt("colCount", value.columns)}));
    const Field buffer = Struct(
        "data", "ComputeShaderCB",
        {String("name", values.name), Int("byteSize", int(values.size)), List("params", parameters.at(0), parameters)});
    variant["constantBuffers"] = List("constantBuffers", buffer, {buffer});
    for (ComputeKernel kernel : kernels)
    {
        const auto [width, height, depth] = kernel.groupSize;
        const uint32_t header[] = {0xDEADCAFE, 0, 20, width | height << 16, depth | 1 << 16};
        kernel.programs = {{"", std::string(reinterpret_cast<const char*>(header), sizeof(header)) + kernel.metalCode}};
        Field element = KernelWithPrograms(kernel);
        Field& program = element["uniqueVariants"][0];
        program["cbs"] = Resources("cbs", {values.name});
        program["cbVariantIndices"] = std::vector<uint32_t>{0};
        program["threadGroupSize"] = std::vector<uint32_t>{width, height, depth};
        std::vector<std::string> outputs = kernel.outBuffers;
        outputs.insert(outputs.end(), kernel.images.begin(), kernel.images.end());
        program["outBuffers"] = Resources("outBuffers", outputs);
        program["textures"] = Resources("textures", kernel.textures);
        NumberBuffers(program, kernel);
        for (size_t i = 0; i < kernel.images.size(); ++i)
            program["outBuffers"][kernel.outBuffers.size() + i]["bindPoint"] = int(i);
        for (size_t i = 0; i < kernel.textures.size(); ++i)
            program["textures"][i]["bindPoint"] = int(kernel.images.size() + i);
        elements.push_back(std::move(element));
    }
    variant["kernels"] = List("kernels", KernelWithPrograms({}), std::move(elements));
    variant["resourcesResolved"] = true;
    return variant;
}

StoredObject ComputeShader(const std::string& name, const std::vector<ComputeKernel>& kernels)
{
    constexpr int kOpenGLCore = 17, kFirstLevelThatComputes = 11;
    Field variant = EmptyComputeVariant("data");
    variant["targetRenderer"] = kOpenGLCore;
    variant["targetLevel"] = kFirstLevelThatComputes;
    std::vector<Field> elements;
    for (const ComputeKernel& kernel : kernels)
        elements.push_back(KernelWithPrograms(kernel));
    variant["kernels"] = List("kernels", KernelWithPrograms({}), std::move(elements));
    variant["resourcesResolved"] = !kernels.empty() && !kernels[0].outBuffers.empty();
    std::vector<Field> variants = {variant};
    if (!kernels.empty() && !kernels[0].metalCode.empty())
        variants.push_back(MetalVariant(kernels));
    return {.classID = 72,
            .className = "ComputeShader",
            .fields = {String("m_Name", name), List("variants", EmptyComputeVariant("data"), std::move(variants))}};
}

/// Each is a number, or a name that the kernel defines.
static std::array<uint32_t, 3> ReadGroupSize(const std::string& code)
{
    std::array<uint32_t, 3> sizes = {1, 1, 1};
    for (size_t i = 0; i < sizes.size(); ++i)
    {
        const std::string start = std::string("local_size_") + "xyz"[i] + " = ";
        const size_t place = code.find(start);
        if (place == code.npos)
            continue;
        const size_t begin = place + start.size();
        std::string size = code.substr(begin, code.find_first_of(",)", begin) - begin);
        const std::string definition = "#define " + size + " ";
        if (const size_t defined = code.find(definition); defined != code.npos)
            size = code.substr(defined + definition.size());
        sizes[i] = uint32_t(std::stoul(size));
    }
    return sizes;
}

std::vector<ComputeKernel> ReadComputeFile(const std::filesystem::path& path)
{
    std::ifstream file(path);
    if (!file)
        throw std::runtime_error("no compute shader at " + path.string());
    std::vector<ComputeKernel> kernels;
    std::vector<std::string> inBuffers, outBuffers, images, textures;
    std::string text;
    for (std::string line; std::getline(file, line); text += line + "\n")
    {
        std::istringstream words(line);
        std::string word, before;
        if (line.starts_with("#pragma kernel "))
        {
            ComputeKernel& kernel = kernels.emplace_back();
            std::string code = "#version 430\n";
            words >> word >> word >> kernel.name;
            while (words >> word)
                code += "#define " + word.replace(std::min(word.find('='), word.size()), 1, " ") + "\n";
            kernel.programs = {{"", code}};
            line.clear();
        }
        else if (line.starts_with("layout"))
            while (words >> word)
            {
                if (word == "buffer" && words >> word)
                    (before == "readonly" ? inBuffers : outBuffers).push_back(word);
                else if ((word.starts_with("image") || word.find("sampler") != word.npos) && words >> before)
                    (word.starts_with("image") ? images : textures).push_back(before.substr(0, before.size() - 1));
                before = word;
            }
    }
    for (ComputeKernel& kernel : kernels)
    {
        kernel.programs[0].second += text;
        kernel.inBuffers = inBuffers;
        kernel.outBuffers = outBuffers;
        kernel.images = images;
        kernel.textures = textures;
        kernel.metalCode = TranslateKernelToMetal(kernel.programs[0].second);
        kernel.groupSize = ReadGroupSize(kernel.programs[0].second);
    }
    return kernels;
}

} // namespace GameData

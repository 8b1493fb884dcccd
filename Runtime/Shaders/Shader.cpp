#include "Runtime/Shaders/Shader.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Shaders/Serialize/SerializedShader.h"
#include "Runtime/Shaders/Serialize/ShaderBlobStore.h"

Shader::Shader(MemLabelId label, ObjectCreationMode mode)
    : NamedObject(label, mode)
    , m_ParsedForm(NewWithLabel<SerializedShader>(label))
    , m_Dependencies(label)
    , m_KeywordSpace(label)
{
}

Shader::~Shader()
{
    DeleteWithLabel(m_BlobStore, GetMemoryLabel());
    DeleteWithLabel(m_ParsedForm, GetMemoryLabel());
}

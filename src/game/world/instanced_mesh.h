/*
 * Keeps a mesh in GPU buffers for vertices, indices and draw arguments, which live as long as the
 * mesh does. The number of copies is written into the arguments on construction, so Draw only has
 * to pass buffer ids. Each buffer holds its device by reference, so the device must outlive it.
 */
#pragma once

#include <array>

#include "engine_extras/looks/gpu_device.h"
#include "foundation/vectors.h"

namespace tessary::game {

/// Owns a GPU buffer, and releases it on destruction.
class GpuBuffer {
public:
    GpuBuffer(engine::GpuDevice& device, size_t octets, const void* data)
        : device_(device), id_(device.MakeBuffer(octets, data)) {}
    template <class Range>
    GpuBuffer(engine::GpuDevice& device, const Range& items)
        : GpuBuffer(device, std::span(items).size_bytes(), std::data(items)) {}
    // A copy would release the same id twice. This also rules out moving, so an InstancedMesh
    // stays where it was built.
    GpuBuffer(const GpuBuffer&) = delete;
    ~GpuBuffer() { device_.ReleaseBuffer(id_); }

    uint32_t Id() const { return id_; }

private:
    engine::GpuDevice& device_;
    uint32_t id_;
};

/// A small mesh with the arguments that draw many copies of it at once.
struct InstancedMesh {
    // The first argument counts indices, not triangles: 2 triangles in 1000 copies give {6, 1000,
    // 0, 0, 0}.
    InstancedMesh(engine::GpuDevice& device, std::span<const Vector3> points, std::span<const uint32_t> triangles,
                  size_t copies)
        : vertices(device, points),
          indices(device, triangles),
          arguments(device,
                    std::array<uint32_t, 5>{static_cast<uint32_t>(triangles.size()), static_cast<uint32_t>(copies)}) {}

    void Draw(engine::GpuDevice& device, const engine::Material& material,
              engine::ShadowCastingMode castShadows) const {
        device.DrawIndirect(material, vertices.Id(), indices.Id(), arguments.Id(), castShadows);
    }

    GpuBuffer vertices, indices, arguments;
};

}  // namespace tessary::game

#pragma once

namespace tessary::engine {

/// Registers the components and assets of this folder for content files and peers. It is safe to call more than once.
void RegisterExtraClasses();

}  // namespace tessary::engine

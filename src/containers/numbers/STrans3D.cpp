#include "containers/numbers/STrans3D.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <utility>

namespace {

constinit STrans3DMatrix current = STrans3D_identityMat;

STrans3DMatrix Product(const STrans3DMatrix& a, const STrans3DMatrix& b) {
    STrans3DMatrix result{};
    for (std::size_t row = 0; row < 4; ++row)
        for (std::size_t column = 0; column < 4; ++column)
            for (std::size_t i = 0; i < 4; ++i) result[row][column] += a[row][i] * b[i][column];
    return result;
}

SVector Transform(const STrans3DMatrix& m, const SVector& v, double w) {
    const auto component = [&](std::size_t i) {
        return v.x * m[0][i] + v.y * m[1][i] + v.z * m[2][i] + w * m[3][i];
    };
    return {component(0), component(1), component(2)};
}

// Triangular factors of a matrix in one, its rows in the order of the pivots.
struct Decomposed {
    STrans3DMatrix factors;
    std::array<std::size_t, 4> order{0, 1, 2, 3};
};

Decomposed Decompose(const STrans3DMatrix& matrix) {
    Decomposed result{matrix};
    auto& [m, order] = result;
    std::array<double, 4> scales;
    for (std::size_t row = 0; row < 4; ++row) {
        double largest = 0;
        for (const double entry : m[row]) largest = std::max(largest, std::abs(entry));
        scales[row] = 1 / largest;
    }
    for (std::size_t column = 0; column < 3; ++column) {
        std::size_t pivot = column;
        for (std::size_t i = column + 1; i < 4; ++i)
            if (std::abs(m[order[i]][column]) * scales[order[i]] >
                std::abs(m[order[pivot]][column]) * scales[order[pivot]])
                pivot = i;
        std::swap(order[column], order[pivot]);
        const auto& above = m[order[column]];
        for (std::size_t i = column + 1; i < 4; ++i) {
            auto& row = m[order[i]];
            const double factor = row[column] /= above[column];
            if (factor == 0) continue;
            for (std::size_t k = column + 1; k < 4; ++k) row[k] -= factor * above[k];
        }
    }
    return result;
}

} // namespace

STrans3DMatrix STrans3D_MatInvert(const STrans3DMatrix& matrix) {
    const auto [m, order] = Decompose(matrix);
    STrans3DMatrix inverse;
    for (std::size_t column = 0; column < 4; ++column) {
        std::array<double, 4> solution;
        for (std::size_t i = 0; i < 4; ++i) {
            solution[i] = order[i] == column ? 1 : 0;
            for (std::size_t k = 0; k < i; ++k) solution[i] -= m[order[i]][k] * solution[k];
        }
        for (std::size_t i = 4; i-- > 0;) {
            for (std::size_t k = i + 1; k < 4; ++k) solution[i] -= m[order[i]][k] * solution[k];
            solution[i] /= m[order[i]][i];
        }
        for (std::size_t row = 0; row < 4; ++row) inverse[row][column] = solution[row];
    }
    return inverse;
}

STrans3DMatrix STrans3D_MatTranspose(const STrans3DMatrix& matrix) {
    STrans3DMatrix result;
    for (std::size_t row = 0; row < 4; ++row)
        for (std::size_t column = 0; column < 4; ++column) result[column][row] = matrix[row][column];
    return result;
}

void STrans3D_MatMult(const STrans3DMatrix& a, STrans3DMatrix& matrix) {
    matrix = Product(matrix, a);
}

void STrans3D_Translate(STrans3DMatrix& matrix, double dx, double dy, double dz) {
    matrix[3][0] += dx;
    matrix[3][1] += dy;
    matrix[3][2] += dz;
}

void STrans3D_Rotate(STransAxis axis, STrans3DMatrix& matrix, double angle) {
    const std::size_t p = static_cast<std::size_t>(axis) % 3, q = (p + 1) % 3;
    STrans3DMatrix rotation = STrans3D_identityMat;
    rotation[p][p] = rotation[q][q] = std::cos(angle);
    rotation[p][q] = std::sin(angle);
    rotation[q][p] = -rotation[p][q];
    matrix = Product(matrix, rotation);
}

void STrans3D_Scale(STransAxis axis, STrans3DMatrix& matrix, double factor) {
    for (auto& row : matrix) row[static_cast<std::size_t>(axis) - 1] *= factor;
}

void STrans3D_Base(const SVector& u, const SVector& v, const SVector& w, STrans3DMatrix& matrix) {
    matrix = Product(matrix, {{{u.x, u.y, u.z, 0}, {v.x, v.y, v.z, 0}, {w.x, w.y, w.z, 0}, {0, 0, 0, 1}}});
}

SVector STrans3D_PTrans(const STrans3DMatrix& matrix, const SVector& point) {
    return Transform(matrix, point, 1);
}

SVector STrans3D_VTrans(const STrans3DMatrix& matrix, const SVector& direction) {
    return Transform(matrix, direction, 0);
}

void STrans3D_SetCTM(const STrans3DMatrix& matrix) {
    current = matrix;
}

SVector STrans3D_TransWithCTM(const SVector& point) {
    return Transform(current, point, 1);
}
